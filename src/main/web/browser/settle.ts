/** Waiting for a page, never for ever. */
import { setTimeout as wait } from 'node:timers/promises';
import { WEB_ERROR_CODES, type WebSessionGuards } from '@halvek/shared/domain/web/guards';
import { CommandError } from '../../../runtime/commandError.ts';
import { unlessAborted } from '../../common/unlessAborted.ts';
import { WebSessionError } from '../../state/core/errors.ts';
import type { PageSample } from '../page/contract.ts';
import { readScript } from './scripts.ts';

export type Limits = Pick<WebSessionGuards, 'probeTimeoutMs' | 'probeSettleMs' | 'probeSettleMaxMs'>;
export type RunScript = (script: string) => Promise<any>;

/** The script came between two documents. */
export const metNavigation = (error: unknown): boolean => error instanceof CommandError && error.reason === 'movedOn';

/** Only for scripts that merely look. */
export const runPatiently = async (run: RunScript, script: string, signal: AbortSignal): Promise<any> => {
  for (;;) {
    signal.throwIfAborted();
    try {
      return await run(script);
    } catch (error) {
      if (!metNavigation(error)) throw error;
      await wait(20);
    }
  }
};

const SAYS_NOTHING = /^[^\p{L}\p{N}]*$/u;
/** Many a page has its head already. A longer one is there: below many a list stands "Loading more" for good. */
const HEAD_MAX = 300;
const ANNOUNCES = /^[^\p{L}\p{N}\n]*(loading|please wait|carregando|aguarde)\b.{0,60}$/imu;
/** Such a page has not begun to draw itself, or is still arriving: nothing follows from what it lacks. */
export const stillLoads = ({ isParsing, hasControls, text }: PageSample): boolean =>
  isParsing || (!hasControls && SAYS_NOTHING.test(text)) || (text.length <= HEAD_MAX && ANNOUNCES.test(text));

/**
 * Times what a page has to be still: so long, many a one counts up to the number that it shows, or loads what stands below its
 * menu. Clocks and prices never end, nor does "Loading more" below many a short list.
 */
const YOUNG = 2.5;
const wordsOf = ({ url, title, text }: PageSample) => url + `${title} ${text}`.replace(/\d+/g, '');

/**
 * Right after its load a page is often an empty skeleton, which looks signed out. So this waits until it shows something, and
 * is still.
 */
export const settleAndSample = async (
  run: RunScript,
  limits: Limits,
  signal: AbortSignal,
  /** Whether the site has yet to answer a step. */
  awaitsAnswer = () => false,
): Promise<PageSample> => {
  const { probeSettleMs: settleMs, probeSettleMaxMs } = limits;
  const script = readScript();
  const begun = performance.now();
  let end = begun + Math.max(settleMs, probeSettleMaxMs);
  let last: PageSample = await runPatiently(run, script, signal);
  for (let since = performance.now(); performance.now() < Math.min(since + settleMs, end);) {
    await wait(Math.max(1, Math.round(settleMs / 4)));
    const now: PageSample = await runPatiently(run, script, signal);
    const hasChanged = now.digest !== last.digest || now.url !== last.url || now.title !== last.title;
    const isYoung = performance.now() < begun + YOUNG * settleMs;
    if (hasChanged && (isYoung || wordsOf(now) !== wordsOf(last))) since = performance.now();
    if (stillLoads(now) && (isYoung || !now.hasControls)) since = performance.now();
    if (awaitsAnswer() && performance.now() < begun + probeSettleMaxMs) {
      since = performance.now();
      end = Math.max(end, since + settleMs); // the page shows it a little later
    }
    last = now;
  }
  return last;
};

/** The work is told when it is too late, or stopped; but a frozen page lets it hear that only later, so nobody waits. */
export const withTimeout = async <T>(
  ms: number,
  what: string,
  work: (signal: AbortSignal) => Promise<T>,
  stop?: AbortSignal,
): Promise<T> => {
  const late = new AbortController();
  const timer = setTimeout(
    () => late.abort(new WebSessionError(WEB_ERROR_CODES.TIMEOUT, `${what} took longer than ${ms}ms`)),
    ms,
  );
  const signal = AbortSignal.any([late.signal, ...(stop ? [stop] : [])]);
  try {
    signal.throwIfAborted();
    const result = await unlessAborted(work(signal), signal);
    signal.throwIfAborted();
    return result as T;
  } finally {
    clearTimeout(timer);
  }
};
