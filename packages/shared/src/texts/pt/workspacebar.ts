import type { workspacebar as en } from '../en/workspacebar.ts';
import type { Translation } from '../translation.ts';

export const workspacebar: Translation<typeof en> = {
  home: 'Home',
  files: 'ARQUIVOS',
  chat: 'CHAT',
  assistant: 'ASSISTANT',
  newPane: 'PANE',
  settings: 'Settings',
  marketplace: 'Marketplace',
  skills: 'Skills',
  plugins: 'Plugins',
  bots: 'Bots',
  evolution: 'Agent Evolution',
  evolutionAwaiting_one: 'Evolução de agentes — {{count}} aguardando aprovação',
  evolutionAwaiting_other: 'Evolução de agentes — {{count}} aguardando aprovação',
  memory: 'Project memory',
  subscriptions: 'Subscriptions',
  contextEngine: 'Context engine',
  closeWorkspace: 'Close workspace',
  closeBlocked: 'A missão em andamento precisa ser pausada ou abortada antes de fechar o workspace',
  syncMobile: 'Sync your phone',
  openApp: 'APP',
  openAppHint: 'Open the workspace app in a browser pane',
  editAppUrl: 'Edit app URL',
  pluginView: '{{plugin}} · {{view}}',
  webSessions: 'Web accounts',
};
