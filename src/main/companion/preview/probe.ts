import { once } from 'node:events';
import { connect } from 'node:net';

const PROBE_TIMEOUT_MS = 1500;

const accepts = async (host: string, port: number): Promise<boolean> => {
  const socket = connect({ host, port }).unref();
  try {
    await once(socket, 'connect', { signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
};

/** Whether something listens there; nothing is sent. A server on "localhost" may have either address. */
export const defaultProbe = async (host: string, port: number): Promise<boolean> =>
  host === 'localhost'
    ? (await accepts('127.0.0.1', port)) || accepts('::1', port)
    : accepts(host.replace(/^\[|\]$/g, ''), port);
