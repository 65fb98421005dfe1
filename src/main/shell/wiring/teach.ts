import type { BotSeams, FindLiveTurn } from '../../bots/contract.ts';
import type { OpenWindow } from '../../browser/accountWindow.ts';
import { lazy } from '../../common/lazy.ts';
import type { ToolFamily } from '../../mcp/catalog.ts';
import type { SkillStore } from '../../skills/store.ts';
import type { AppState } from '../../state/index.ts';
import { teachHandlers } from '../../teach/handlers.ts';
import { ovixSkillGate } from '../../teach/hintGate.ts';
import { teachTools } from '../../teach/tools.ts';
import type { WebSessionService } from '../../web/service.ts';

interface TeachOptions {
  state: AppState;
  folder: string;
  store: SkillStore;
  desktop: { openWindow: OpenWindow } | undefined;
  web: () => Promise<WebSessionService>;
  liveTurn: FindLiveTurn;
  env: NodeJS.ProcessEnv;
}

/** Tasks that the person shows once in a web account, and that bots repeat. */
export const wireTeach = ({ state, folder, store, desktop, web, liveTurn, env }: TeachOptions) => {
  const service = lazy(async () => {
    const [{ createTeachService }, { windowTeachRecorder }, { claudeCliModel }, { TeachExecutor }] = await Promise.all([
      import('../../teach/service.ts'),
      import('../../teach/recorder/window.ts'),
      import('../../teach/draft/model.ts'),
      import('../../teach/replay/queue.ts'),
    ]);
    return createTeachService(state, {
      store,
      recorder: desktop ? windowTeachRecorder((options) => desktop.openWindow(options)) : null,
      model: claudeCliModel({ cwd: folder, env }),
      executor: new TeachExecutor((await web()).tools),
    });
  });

  const tools: ToolFamily = () => teachTools({ service, liveTurn });
  const seams: BotSeams = {
    async skillHint(bot, text, signal) {
      if (!state.ovix?.isReady()) return '';
      const [{ skillHint }, { skillsForBot }] = await Promise.all([import('../../teach/hint.ts'), service()]);
      return skillHint({ port: state.ovix, skillsForBot }, bot, text, signal);
    },
    skillHintWaitMs: () => ovixSkillGate(env).waitMs,
  };

  return {
    tools,
    seams,
    handlers: teachHandlers(service),
    leaveAccount: async (accountId: string) => service.ifMade()?.recordings.leaveAccount(accountId),
    stop: () => service.ifMade()?.recordings.shutdown(),
  };
};
