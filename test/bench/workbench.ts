/** The app in everyday use: a project is open, and shells show in a grid of three by three. */
import { openWorkspace } from '../support/agentsAtWork.ts';
import { type App, type AppOptions, startApp, until } from '../support/window.ts';

export const openWorkbench = async (panes: number, options?: AppOptions): Promise<App> => {
  const app = await startApp(options);
  await openWorkspace(app, `${app.folder}/home`);
  await app.evaluate(`evu.settings.set({ gridLayout: '3x3' })`);
  for (let pane = 0; pane < panes; pane++) await openShell(app);
  return app;
};

/** Answers the pane's id once its prompt shows. */
export const openShell = async (app: App): Promise<string> => {
  const { id } = await app.evaluate(`evu.app.snapshot().then(({ activeWorkspaceId }) => evu.pane.create({
    workspaceId: activeWorkspaceId, adapter: 'shell', cwd: '${app.folder}/home', engine: 'real',
  }))`);
  await app.waitFor(`evu.pane.scrollback('${id}').then(({ data }) => data.includes('#') || data.includes('$'))`);
  return id;
};

/** As the shell in it sees it. */
export const sizeOfPane = async (app: App, pane: string): Promise<{ cols: number; rows: number }> => {
  await app.evaluate(`evu.pane.write('${pane}', 'stty size\\r')`);
  const printed = async () => /(\d+) (\d+)\r/.exec((await app.evaluate(`evu.pane.scrollback('${pane}')`)).data);
  const [, rows, cols] = (await until('the size', printed))!;
  return { cols: Number(cols), rows: Number(rows) };
};
