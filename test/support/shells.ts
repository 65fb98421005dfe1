/** The app for the length of one test, and shell panes in it. */
import { onTestFinished } from 'vitest';
import { startApp, until, type App, type AppOptions } from './window.ts';

export const open = async (options?: AppOptions): Promise<App> => {
  const app = await startApp(options);
  onTestFinished(() => app.discard());
  return app;
};

export const newShell = async (app: App): Promise<string> => {
  const request = { workspaceId: 'none', adapter: 'shell', cwd: app.folder, engine: 'real' };
  return (await app.evaluate(`evu.pane.create(${JSON.stringify(request)})`)).id;
};

export const run = async (app: App, pane: string, command: string, printed: RegExp): Promise<string> => {
  await app.evaluate(`evu.pane.write('${pane}', ${JSON.stringify(`${command}\r`)})`);
  const print = async () => printed.exec((await app.evaluate(`evu.pane.scrollback('${pane}')`)).data)?.[1];
  return (await until(`${printed} in the pane`, print))!;
};
