import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { resolveImagesSection } from '../../context/briefing/images.ts';
import type { ContextEngine } from '../../context/contract.ts';
import { type ContextEngineService, createContextEngine } from '../../context/engine.ts';
import { contextHandlers } from '../../context/handlers.ts';
import type { ToolServices } from '../../mcp/kit/services.ts';
import type { AppState } from '../../state/index.ts';

interface ContextEngineWiring {
  state: AppState;
  folder: string;
  broadcast: Broadcast;
  imageModels: () => Promise<unknown[]>;
}

/** What answers the screen without an engine. The state and the tools never get it. */
const standBy = async (isEnabled: () => boolean): Promise<() => ContextEngine> => {
  const { FakeContextEngine } = await import('../../context/standby/engine.ts');
  const engine = new FakeContextEngine();
  engine.setDegraded(true);
  console.error('[contextEngine] no engine attached — serving a degraded/unavailable fallback, never real data');
  return () => Object.assign(engine, { enabled: isEnabled() });
};

/** The memory of the projects. Before the window is there it only opens its file. */
export const wireContextEngine = async ({ state, folder, broadcast, imageModels }: ContextEngineWiring) => {
  const settings = () => state.getSettings().contextEngine;
  const create = (): ContextEngineService | null => {
    try {
      return createContextEngine({
        dbPath: `${folder}/context.db`,
        settings,
        enabledAtBoot: settings().enabled,
        broadcast,
      });
    } catch (error) {
      console.error('[contextEngine] failed to construct — running with it off:', error);
      return null;
    }
  };
  const engine = create();
  state.attachContextEngine(engine);

  const imagesSection: ToolServices['imagesSection'] = async (task) => {
    const { ovix } = state;
    if (!ovix?.isReady()) return undefined;
    const { askWantsImage, imageGate } = await import('../../bots/asks/images.ts');
    const gate = imageGate();
    return resolveImagesSection(task, {
      capableModels: imageModels,
      wantsImage: (question, signal) => askWantsImage(ovix, { ...question, gate }, signal),
      waitMs: gate.wantsImageWaitMs,
    });
  };

  return {
    engine,
    toolServices: { contextEngine: engine, imagesSection },
    handlers: contextHandlers(engine ? () => engine : await standBy(() => settings().enabled), state),
    /** Tabs that come back after a restart are opened by nobody, but their projects may have changed. */
    start: () => {
      for (const { id: workspaceId, path: workspacePath, closed } of state.get().workspaces) {
        if (!closed) engine?.hooks.onWorkspaceOpened({ workspaceId, workspacePath, at: Date.now() });
      }
    },
    stop: () => engine?.close(),
  };
};
