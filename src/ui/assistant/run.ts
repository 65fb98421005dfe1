/** From one transcript to the sentence that answers it. */
import { HALVEK_SETTINGS_FIELDS } from '@halvek/shared/domain/assistantVocabulary';
import type { HalvekContext } from '@halvek/shared/ipc/halvek';
import { ipcMessage } from '../kit/errors.ts';
import { useApp } from '../store/app.ts';
import { focusedPane, mergeSquads } from '../store/selectors.ts';
import { currentLocale } from '../texts.ts';
import { runCommands } from './commands.ts';
import { useHalvek } from './store.ts';
import { currentText } from './texts.ts';

const HALVEK_AGENT_ERROR_I18N_KEY = {
  'halvek/unavailable': 'halvek.agentUnavailable',
  'halvek/timeout': 'halvek.agentTimeout',
  'halvek/failed': 'halvek.agentFailed',
  'halvek/no-workspace': 'halvek.noWorkspace',
  'halvek/busy': 'halvek.agentBusy',
} as const;

export const buildHalvekContext = (): HalvekContext => {
  const { screen, cockpitTab, activeWorkspaceId, activeMissionId, settings, ...state } = useApp.getState();
  return {
    locale: currentLocale(),
    screen,
    cockpitTab,
    activeWorkspaceId,
    activeMissionId,
    workspaces: state.workspaces.filter(({ closed }) => !closed).map(({ id, name, path }) => ({ id, name, path })),
    missions: state.missions.map(({ id, name, status, workspaceId, startedAt }) => ({
      id,
      name,
      status,
      workspaceId,
      startedAt,
    })),
    squads: mergeSquads(state.catalog, state.customSquads).map(({ id, name }) => ({ id, name })),
    settings: settings ? Object.fromEntries(HALVEK_SETTINGS_FIELDS.map((field) => [field, settings[field]])) : {},
  };
};

const answer = async (transcript: string): Promise<string> => {
  const question = { transcript, context: buildHalvekContext() };
  const focused = focusedPane(useApp.getState())?.id ?? null;
  const { commands, say, lastWord } = await evu.halvek.interpret(question);
  if (commands.length === 0 && !lastWord) {
    useApp.setState({ screen: 'cockpit', cockpitTab: 'terminals' }); // where the agent's pane opens
    const asked = await evu.halvek.ask(question);
    return asked.ok ? asked.reply : currentText()(HALVEK_AGENT_ERROR_I18N_KEY[asked.code]);
  }
  const meant = commands.map((command) =>
    command.type === 'paneClose' ? { ...command, paneId: command.paneId ?? focused } : command,
  );
  const results = await runCommands(meant);
  const telling = results.find(({ ok }) => !ok) ?? results.findLast(({ message }) => message);
  return [telling?.message || say, lastWord].filter(Boolean).join(' ') || currentText()('halvek.done');
};

export const runHalvekTranscript = async (transcript: string): Promise<{ say: string }> => {
  useHalvek.setState({ executing: true });
  let reply = '';
  try {
    reply = await answer(transcript);
    return { say: reply };
  } catch (error) {
    reply = ipcMessage(error);
    throw error;
  } finally {
    useHalvek.setState({ executing: false, lastRun: { transcript, reply } });
  }
};
