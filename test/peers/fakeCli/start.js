/** The first file of each fake CLI. The cache holds the others compiled, so a start takes half the time: tests start hundreds. */
import { enableCompileCache } from 'node:module';
import path from 'node:path';

enableCompileCache(path.join(import.meta.dirname, '../../../node_modules/.cache/fakeCli'));
await import('./cli.ts');
