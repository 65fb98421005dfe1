/**
 * `npm start`: sees to what the app stands on, and becomes the app. In one process, and in plain JavaScript, since each
 * further start of Node and reading the first TypeScript file take 0.05 s; all later files come from the cache.
 */
import { enableCompileCache } from 'node:module';
import path from 'node:path';

enableCompileCache(path.join(import.meta.dirname, '../node_modules/.cache/start'));
const { default: prepare } = await import('./prepare.ts');
prepare();
await import('../src/main/shell/start.js');
