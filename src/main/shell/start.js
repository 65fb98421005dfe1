/**
 * The app's first file. It only sees to a quick start: the cache holds the others compiled. It is plain JavaScript, as
 * one file that is not in the cache brings Node's own reader of TypeScript in, which takes 0.05 s and 10 MB.
 */
import { enableCompileCache } from 'node:module';
import path from 'node:path';

enableCompileCache(path.join(import.meta.dirname, '../../../node_modules/.cache/start'));
const end = () => process.exit(0); // there is nothing yet to stop
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, end);
await import('../../../dist/main/main.js'); // main.ts and all that it needs, joined
