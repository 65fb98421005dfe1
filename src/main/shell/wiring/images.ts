import type { Window } from '../../../runtime/window.ts';
import { imageHandlers } from '../../cli/images/handlers.ts';
import { ImageGenerationService } from '../../cli/images/service.ts';
import type { AppState } from '../../state/index.ts';

interface ImagesOptions {
  state: AppState;
  folder: string;
  getWindow: () => Window | null;
}

export const wireImages = ({ state, folder, getWindow }: ImagesOptions) => {
  const service = new ImageGenerationService({
    folder,
    clis: () => state.models.clisFresh(true),
    attachToCard: (...attachment) => state.board.boardCardAttach(...attachment),
    whichModel: async (question, signal) =>
      (await import('../../bots/asks/images.ts')).askWhichImageModel(state.ovix, question, signal),
    paneCwd: (paneId) => {
      const pane = state.panes.findPane(paneId);
      return pane ? (pane.worktree ?? pane.cwd) : null;
    },
  });
  const botOf = (conversationId: string) => state.get().botConversations.find(({ id }) => id === conversationId)?.botId;
  return { service, handlers: imageHandlers(service, botOf, getWindow), stop: () => service.shutdown() };
};
