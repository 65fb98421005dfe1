/** A small client of the crash-report protocol: it sends errors, and nothing else. */
import { randomUUID } from 'node:crypto';
import { arch, platform, release as osRelease } from 'node:os';
import { parse, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { atMost } from '../common/atMost.ts';

/** An error as it also comes from the page. */
export interface CrashReport {
  name: string;
  message: string;
  stack?: string | null | undefined;
}

export interface CrashClient {
  capture(report: CrashReport, from: 'main' | 'page'): void;
  /** Takes nothing more, and waits this long at most for reports that are on their way. */
  close(flushMs: number): Promise<void>;
}

export interface CrashClientOptions {
  dsn: string;
  release: string;
  environment: string;
  /** Applied to all that is sent. */
  scrub: (event: object) => object;
}

/** An error that comes back again and again must not fill the memory while the network is slow. */
const MAX_UNDER_WAY = 30;
const SEND_LIMIT_MS = 10_000;
/** When the service wants fewer reports and does not say for how long. */
const QUIET_MS = 60_000;

const ROOT = fileURLToPath(new URL('../../..', import.meta.url));

/** Our own files by their place in the app: where the person has installed it is nobody's business. */
const nameOf = (file: string) => {
  const path = file.startsWith('file:') ? fileURLToPath(file) : file;
  if (path.startsWith('isolated-app:')) return `app:///ui${new URL(path).pathname}`;
  return path.startsWith(ROOT) ? `app:///${relative(ROOT, path).replaceAll(sep, '/')}` : path;
};

/** The lines of a stack, the last call first as the service wants it. */
const framesOf = (stack: string): object[] =>
  stack
    .split('\n')
    .flatMap((line) => {
      const found = /^\s*at (?:(.*?) \()?(.+?):(\d+):(\d+)\)?$/.exec(line);
      if (!found) return [];
      const [, name, file, lineno, colno] = found;
      const filename = nameOf(file!);
      const isOurs = filename.startsWith('app:') && !filename.includes('/node_modules/');
      return [{ function: name ?? '?', filename, lineno: Number(lineno), colno: Number(colno), in_app: isOurs }];
    })
    .toReversed();

export const startCrashClient = ({ dsn, release, environment, scrub }: CrashClientOptions): CrashClient => {
  const { origin, username: key, pathname } = new URL(dsn);
  const { dir, base: project } = parse(pathname);
  const address = `${origin}${dir.replace(/\/$/, '')}/api/${project}/envelope/`;
  const underWay = new Set<Promise<void>>();
  let quietUntil = 0;
  let last = '';
  let isOpen = true;

  const send = async (event: object) => {
    const id = randomUUID().replaceAll('-', '');
    const timestamp = new Date().toISOString();
    const lines = [
      { event_id: id, sent_at: timestamp },
      { type: 'event' },
      { event_id: id, timestamp, ...scrub(event) },
    ];
    const response = await fetch(address, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/x-sentry-envelope',
        'X-Sentry-Auth': `Sentry sentry_version=7, sentry_client=halvek-evu/1, sentry_key=${key}`,
      },
      body: lines.map((line) => `${JSON.stringify(line)}\n`).join(''),
      signal: AbortSignal.timeout(SEND_LIMIT_MS),
    });
    await response.body?.cancel();
    if (response.status !== 429) return;
    quietUntil = Date.now() + (Number(response.headers.get('retry-after')) * 1000 || QUIET_MS);
  };

  const capture: CrashClient['capture'] = ({ name, message, stack }, from) => {
    const text = `${message}${stack ?? ''}`;
    if (!isOpen || text === last || underWay.size >= MAX_UNDER_WAY || Date.now() < quietUntil) return;
    last = text;
    const thrown = { type: name, value: message, ...(stack && { stacktrace: { frames: framesOf(stack) } }) };
    const sent = send({
      platform: 'node',
      level: 'error',
      release,
      environment,
      tags: { process: from },
      contexts: { os: { name: platform(), version: osRelease() }, device: { arch: arch() } },
      exception: { values: [thrown] },
    })
      .catch(() => {}) // reports are an extra, and there is nobody to report this to
      .finally(() => underWay.delete(sent));
    underWay.add(sent);
  };

  const onError = (thrown: unknown) => {
    try {
      capture(thrown instanceof Error ? thrown : new Error(String(thrown)), 'main');
    } catch {
      // Thrown on from here, it would end the app.
    }
  };
  process.on('uncaughtExceptionMonitor', onError);
  process.on('unhandledRejection', onError);

  return {
    capture,
    async close(flushMs) {
      isOpen = false;
      process.off('uncaughtExceptionMonitor', onError);
      process.off('unhandledRejection', onError);
      await atMost(flushMs, Promise.all(underWay));
    },
  };
};
