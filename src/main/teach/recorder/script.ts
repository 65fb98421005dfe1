/** The functions of `page/` as texts to run in a page. */
import { createRequire } from 'node:module';
import { webPagePrelude } from '../../web/browser/scripts.ts';

export const TEACH_WORLD = 'teach';

const load = createRequire(import.meta.url);
const code = (file: string, name = file) => `(${String(load(`../page/${file}.ts`)[name])})`;

export const teachRecordScript = (echoKey: string): string => `(report) => {
  globalThis.recorder = ${code('listen')}(report, {
    prelude: () => ${webPagePrelude()},
    describe: ${code('describe')},
    secrets: ${code('secrets')},
    exactKey: ${code('exactKey', 'teachExactKey')},
    kit: ${code('echoKit')}(${JSON.stringify(echoKey)}),
  });
}`;

export const addDigestsScript = (digests: string[]): string => `recorder.addDigests(${JSON.stringify(digests)})`;
export const FLUSH_SCRIPT = 'recorder.flush()';
