import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { findBrowser } from '../../src/runtime/findBrowser.ts';
import { Runtime } from '../../src/runtime/runtime.ts';
import { startWebSite } from '../peers/webSite/server.ts';
import { withoutMenu } from '../support/menu.ts';

/** A real browser with an empty window, and the site. That is on https, as only there pictures count. */
export const startBrowser = async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-web-'));
  const file = (name: string) => path.join(folder, name);
  const request =
    'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -subj /CN=localhost -keyout key -out cert';
  execFileSync('openssl', request.split(' '), { cwd: folder, stdio: 'ignore' });
  const site = await startWebSite({ key: readFileSync(file('key')), cert: readFileSync(file('cert')) });
  writeFileSync(file('browser.sh'), `#!/bin/sh\nexec '${findBrowser()}' --ignore-certificate-errors "$@"\n`, {
    mode: 0o755,
  });
  const { EVU_BROWSER, PATH } = process.env;
  Object.assign(process.env, { EVU_BROWSER: file('browser.sh'), PATH: withoutMenu(file('bin')) });
  mkdirSync(file('ui'));
  writeFileSync(file('ui/index.html'), '<!doctype html><title>UI</title>');
  copyFileSync(path.join(import.meta.dirname, '../../src/ui/public/icon.png'), file('ui/icon.png'));
  const runtime = await Runtime.start({ folder: file('browser'), ui: file('ui'), name: 'Test', headless: true });
  const window = await runtime.openWindow({ bounds: { width: 1000, height: 700 }, answer: () => undefined });
  const close = async () => {
    await runtime.close();
    site.close();
    for (const [name, value] of Object.entries({ EVU_BROWSER, PATH })) {
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  };
  return { site, runtime, window, file, close };
};
export type Browser = Awaited<ReturnType<typeof startBrowser>>;
