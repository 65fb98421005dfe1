/** The way of crash reports to the main process. It is no part of `evu`: no screen has a use for it. */

export interface CrashReport {
  name: string;
  message: string;
  stack: string | null;
}

const relay: { send: (report: CrashReport) => Promise<unknown> } = { send: async () => {} };

export const relayCrashReports = (send: (report: CrashReport) => Promise<unknown>): void => {
  relay.send = send;
};
export const sendCrashReport = (report: CrashReport): Promise<unknown> => relay.send(report);
