import { fromView } from '../../runtime/localFiles.ts';
import { HANDS_WORLD } from '../../runtime/hands.ts';
import { createShotFile } from '../common/shotFile.ts';
import type { PageProbe } from './page/contract.ts';
import { CLICKABLES, pageFunction } from './pageScripts.ts';
import type { BrowserPane } from './pane.ts';

/**
 * The page as an agent sees it. The script has a world of its own, where the page cannot forge what the browser answers;
 * it rejects when the page does not answer.
 */
export const probePage = async (pane: BrowserPane): Promise<PageProbe> => {
  const script = `${pageFunction('clickables', 'probe')}(${CLICKABLES})`;
  const probe: PageProbe = await pane.page().run(script, HANDS_WORLD);
  pane.recordAction('read');
  return { ...probe, url: fromView(probe.url) };
};

/** Has an agent look at the page in one of these ways. Null when the page does not answer. */
export const lookAt = <T>(pane: BrowserPane, look: (pane: BrowserPane) => Promise<T>): Promise<T | null> =>
  pane.asAgent(async () => ((await pane.answers()) ? look(pane) : null));

/** A picture in the temporary folder, which only this user can read. */
export const takeScreenshot = async (pane: BrowserPane): Promise<string> => {
  const file = await createShotFile(pane.id.slice(0, 8), await pane.page().capture());
  pane.appendLog(`📷 ${file}`);
  pane.recordAction('screenshot');
  return file;
};
