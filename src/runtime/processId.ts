import type { Protocol } from 'devtools-protocol';
import type { Session } from './connection.ts';
import { firstOf } from './firstOf.ts';

let last: Promise<unknown> = Promise.resolve();

/** The process that runs a page now. The browser names it only in a trace, which takes 0.1 s; there can be one at a time. */
export const processIdOf = (page: Session, frameId: string): Promise<number | undefined> => {
  const found = last.then(async () => {
    const events: any[] = [];
    const collect = ({ value }: Protocol.Tracing.DataCollectedEvent) => events.push(...value);
    page.on('Tracing.dataCollected', collect);
    const ended = firstOf(page, ['Tracing.tracingComplete', 'detached']);
    await page.send('Tracing.start', {
      traceConfig: { includedCategories: ['disabled-by-default-devtools.timeline'] },
      transferMode: 'ReportEvents',
    });
    await page.send('Tracing.end');
    await ended;
    page.off('Tracing.dataCollected', collect);
    const frames = events.find(({ name }) => name === 'TracingStartedInBrowser')?.args.data.frames ?? [];
    return frames.find(({ frame }: { frame: string }) => frame === frameId)?.processId;
  });
  last = found.catch(() => {});
  return found;
};
