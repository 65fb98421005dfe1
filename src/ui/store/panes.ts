import { useApp } from './app.ts';
import { mayClosePanes } from './unsavedPages.ts';

/** False when the person would rather keep it. */
export const closePane = async (paneId: string): Promise<boolean> => {
  if (!(await mayClosePanes(({ id }) => id === paneId))) return false;
  await evu.pane.close(paneId);
  useApp.getState().removePane(paneId);
  return true;
};
