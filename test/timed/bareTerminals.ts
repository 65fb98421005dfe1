import { onTestFinished } from 'vitest';
import { openBare, serve } from '../bench/bareBrowser.ts';
import { serveShells, writeTerminalPage } from '../bench/bareTerminals.ts';
import { prepareFolder, type App } from '../support/window.ts';

/**
 * A bare page with two terminals, `shells`, that has the same to do beside the app at the same time: where the machine is
 * busy both take longer, and only the app's own share can make a test fail.
 */
export const openBareTerminals = async (): Promise<App> => {
  const folder = prepareFolder();
  writeTerminalPage(folder, '<div></div><div></div>');
  const { port, end } = await serveShells(100, 20);
  onTestFinished(end);
  const bare = await openBare(await serve(folder), folder);
  onTestFinished(() => bare.discard());
  await bare.evaluate(`Promise.all([...document.querySelectorAll('#root div')].map((place) =>
    openTerminal(place, 100, 20, ${port}))).then((shells) => void (window.shells = shells))`);
  return bare;
};
