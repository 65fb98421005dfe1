import { sendCrashReport } from '../bridge/crashReports.ts';

export interface CrashClient {
  /** Stops reporting, and waits this long at most for reports that are on their way. */
  close: (flushMs: number) => Promise<unknown>;
}

/**
 * Hands errors that nothing caught to the main process, which strips them of secrets and sends them on. Only the errors:
 * what the page wrote to its console can hold the person's own words.
 */
export const startCrashClient = (): CrashClient => {
  const underWay = new Set<Promise<unknown>>();
  let last = '';
  const report = (thrown: unknown) => {
    const { name, message, stack = null } = thrown instanceof Error ? thrown : new Error(String(thrown));
    if (last === `${message}${stack}`) return; // an error in every frame is one error
    last = `${message}${stack}`;
    const sent = sendCrashReport({ name, message, stack }).catch(() => {});
    underWay.add(sent);
    void sent.then(() => underWay.delete(sent));
  };
  const onError = (event: ErrorEvent) => report(event.error ?? event.message);
  const onRejection = (event: PromiseRejectionEvent) => report(event.reason);
  addEventListener('error', onError);
  addEventListener('unhandledrejection', onRejection);
  return {
    close: (flushMs) => {
      removeEventListener('error', onError);
      removeEventListener('unhandledrejection', onRejection);
      return Promise.race([Promise.all(underWay), new Promise((resolve) => setTimeout(resolve, flushMs))]);
    },
  };
};
