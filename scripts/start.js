/**
 * `npm start`: sees to what the app stands on, and becomes the app. In one process, and in plain JavaScript, since each
 * further start of Node and reading the first TypeScript file take 0.05 s; all later files come from the cache.
 * package.json keeps the young heap small: after reading a year's state it would hold 50 MB for nothing.
 */
import { spawn } from 'node:child_process';
import module from 'node:module';
import path from 'node:path';
import { hasInstalled } from './install.js';

if (hasInstalled) {
  // This may be the machine's own Node. By now, npm's PATH leads to the pinned one.
  const app = spawn('node', [...process.execArgv, ...process.argv.slice(1)], { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => app.kill(signal));
  app.on('exit', (code) => process.exit(code ?? 1));
} else {
  module.enableCompileCache(path.join(import.meta.dirname, '../node_modules/.cache/start'));
  const { default: prepare } = await import('./prepare.ts');
  prepare();
  await import('../src/main/shell/start.js');
}
