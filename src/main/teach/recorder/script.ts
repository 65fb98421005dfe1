/** The functions of `page/` as texts to run in a page. */
import { pageFolder } from '../../../runtime/pageFolder.ts';
import { WEB_PAGE_MONTHS, webPagePrelude } from '../../web/browser/scripts.ts';

export const TEACH_WORLD = 'teach';

const { pageFunction } = pageFolder(new URL('../page/', import.meta.url));

export const teachRecordScript = (echoKey: string): string => `(report) => {
  const prelude = () => ${webPagePrelude()};
  globalThis.recorder = ${pageFunction('listen')}(report, {
    prelude,
    months: ${WEB_PAGE_MONTHS},
    describe: ${pageFunction('describe')},
    secrets: ${pageFunction('secrets')},
    writing: ${pageFunction('writing')}(${pageFunction('textEdit')}, (box) => prelude().heldTextOf(box)),
    byHand: ${pageFunction('byHand')}((element) => prelude().isTextEntry(element)),
    fieldPlaces: ${pageFunction('fieldPlaces')}(),
    exactKey: ${pageFunction('exactKey', 'teachExactKey')},
    bearing: ${pageFunction('bearing')},
    formOf: ${pageFunction('formOf')},
    kit: ${pageFunction('echoKit')}(${JSON.stringify(echoKey)}),
  });
}`;

export const addDigestsScript = (digests: string[]): string => `recorder.addDigests(${JSON.stringify(digests)})`;
export const FLUSH_SCRIPT = 'recorder.flush()';
export const usedFrameScript = (...use: [place: number, count: number, use: number]): string =>
  `recorder.usedFrame(${use.join()})`;
