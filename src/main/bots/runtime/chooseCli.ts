/** Which model and CLI a bot runs on, and whether that CLI can be used. */
import { setTimeout as sleep } from 'node:timers/promises';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import { adapterForBotModel, BOT_ADAPTERS, type BotAdapter, resolveBotModel } from '@halvek/shared/domain/bot/model';
import { isCliUsable } from '@halvek/shared/domain/cliInfo';
import { ClaudeCodeMaestro } from '../../maestro/backends/claudeCode.ts';
import { EvuAgentMaestro } from '../../maestro/backends/evuAgent.ts';
import { BotError } from '../../state/core/errors.ts';
import type { Models } from '../../state/models/index.ts';
import { say } from './texts.ts';

/** The CLIs are asked for their models after they are found, which takes a few seconds. */
const DISCOVERY_WAIT_MS = 8000;
const DISCOVERY_STEP_MS = 250;

const CLI_LABEL: Record<BotAdapter, string> = {
  claude: 'Claude Code CLI',
  evu: 'Evu Agent',
  codex: 'Codex CLI',
  gemini: 'Gemini CLI',
  grok: 'Grok CLI',
  cursor: 'Cursor CLI',
};

export interface ChosenCli {
  model: string;
  adapter: BotAdapter;
}

export const cliChooser = (models: Pick<Models, 'clisFresh'>) => {
  /** Only "ready" is kept: one that is missing may be installed a moment later. */
  const ready = new Set<BotAdapter>();
  const clis = async () => (await models.clisFresh(true)) ?? [];

  const automaticModel = async () => {
    const usable = (await clis()).filter(isCliUsable).map(({ adapter }) => adapter);
    return resolveBotModel(null, { usable: BOT_ADAPTERS.filter((adapter) => usable.includes(adapter)) });
  };

  const adapterOf = async (model: string): Promise<BotAdapter> => {
    if (!adapterForBotModel(model)) await clis();
    for (let waited = 0; waited <= DISCOVERY_WAIT_MS; waited += DISCOVERY_STEP_MS) {
      const adapter = adapterForBotModel(model);
      if (adapter) return adapter;
      await sleep(DISCOVERY_STEP_MS, undefined, { ref: false });
    }
    throw new BotError(BOT_ERROR_CODES.MODEL_NOT_ALLOWED, `Model "${model}" is not a known model of a bot CLI.`);
  };

  /** null when nothing is wrong with it. */
  const obstacleOf = async (adapter: BotAdapter): Promise<'notInstalled' | 'needsLogin' | null> => {
    if (adapter === 'claude' || adapter === 'evu') {
      const found = await (adapter === 'evu' ? new EvuAgentMaestro() : new ClaudeCodeMaestro()).detect();
      if (found.ready) return null;
      return found.installed ? 'needsLogin' : 'notInstalled';
    }
    const cli = (await clis()).find((found) => found.adapter === adapter);
    if (!cli?.installed) return 'notInstalled';
    return isCliUsable(cli) ? null : 'needsLogin';
  };

  return async (wanted: string | null): Promise<ChosenCli> => {
    const model = wanted ?? (await automaticModel());
    const adapter = await adapterOf(model);
    const obstacle = ready.has(adapter) ? null : await obstacleOf(adapter);
    if (obstacle) {
      const why = { cli: CLI_LABEL[adapter], reason: say(obstacle) };
      const message = say(adapter === 'evu' ? 'ownUnusable' : 'unusable', why);
      throw new BotError(BOT_ERROR_CODES.RUNTIME_UNAVAILABLE, message);
    }
    ready.add(adapter);
    return { model, adapter };
  };
};
