import { ImageGenerationService } from '../../cli/images/service.ts';
import type { AppState } from '../../state/index.ts';

export const createImages = (state: AppState, folder: string): ImageGenerationService =>
  new ImageGenerationService({
    folder,
    clis: () => state.models.clisFresh(true),
    attachToCard: (...attachment) => state.board.boardCardAttach(...attachment),
    paneCwd: (paneId) => {
      const pane = state.panes.findPane(paneId);
      return pane ? (pane.worktree ?? pane.cwd) : null;
    },
  });
