import type { workspacebar as en } from '../en/workspacebar.ts';
import type { Translation } from '../translation.ts';

export const workspacebar: Translation<typeof en> = {
  home: 'Início',
  files: 'ARQUIVOS',
  chat: 'CHAT',
  assistant: 'ASSISTENTE',
  newPane: 'PANE',
  settings: 'Configurações',
  marketplace: 'Marketplace',
  skills: 'Skills',
  plugins: 'Plugins',
  bots: 'Bots',
  evolution: 'Evolução de agentes',
  evolutionAwaiting_one: 'Evolução de agentes — {{count}} aguardando aprovação',
  evolutionAwaiting_other: 'Evolução de agentes — {{count}} aguardando aprovação',
  memory: 'Memória do projeto',
  subscriptions: 'Assinaturas',
  contextEngine: 'Context engine',
  closeWorkspace: 'Fechar workspace',
  closeBlocked: 'A missão em andamento precisa ser pausada ou abortada antes de fechar o workspace',
  syncMobile: 'Sincronizar o celular',
  openApp: 'APP',
  openAppHint: 'Abrir o app do workspace em um pane de navegador',
  editAppUrl: 'Editar a URL do app',
  pluginView: '{{plugin}} · {{view}}',
  webSessions: 'Contas web',
};
