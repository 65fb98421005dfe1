import type { IpcReply } from '@halvek/shared/ipc/reply';
import { z } from 'zod';
import type { TelemetryGate } from './gate.ts';

const PageReport = z.object({ name: z.string(), message: z.string(), stack: z.string().nullable() });

type Answer<Sender> = (sender: Sender, channel: string, input: unknown) => Promise<IpcReply>;

/** Also takes the errors of the page, which are no request of any screen. */
export const withPageReports =
  <Sender>(gate: Pick<TelemetryGate, 'report'>, answer: Answer<Sender>): Answer<Sender> =>
  async (sender, channel, input) => {
    if (channel !== 'telemetry:report') return answer(sender, channel, input);
    const { data } = PageReport.safeParse(input);
    if (!data) return { ok: false, code: 'BAD_INPUT', message: 'this is no crash report' };
    gate.report(data);
    return { ok: true, data: null };
  };
