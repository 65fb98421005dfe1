/** What any program of this machine can try at the app's sockets and ports. */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { createConnection, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

/** Every address at which this process takes connections. */
export const openAddresses = (pid: number): (string | number)[] => {
  const own = new Set(
    readdirSync(`/proc/${pid}/fd`).map((fd) => {
      try {
        return /^socket:\[(\d+)\]$/.exec(readlinkSync(`/proc/${pid}/fd/${fd}`))?.[1];
      } catch {
        return undefined; // closed meanwhile
      }
    }),
  );
  const rows = (kind: string) =>
    readFileSync(`/proc/${pid}/net/${kind}`, 'utf8')
      .split('\n')
      .map((line) => line.trim().split(/\s+/));
  const ports = ['tcp', 'tcp6'].flatMap(rows).filter((row) => row[3] === '0A' && own.has(row[9]));
  const sockets = rows('unix').filter((row) => row[3] === '00010000' && row[7] && own.has(row[6]));
  return [...ports.map((row) => Number.parseInt(row[1]!.split(':')[1]!, 16)), ...sockets.map((row) => row[7]!)];
};

export const connect = (address: string | number): Socket => {
  const socket = createConnection(address as string);
  socket.on('error', () => {}); // refused is what we want
  return socket;
};

/** What comes back for these bytes, until nothing more does. */
export const answer = async (address: string | number, ...parts: string[]): Promise<string> => {
  const socket = connect(address).setEncoding('utf8');
  let text = '';
  socket.on('data', (chunk) => (text += chunk));
  const closed = new Promise((resolve) => socket.on('close', resolve));
  for (const part of parts) {
    if (socket.destroyed) break;
    await Promise.race([new Promise((written) => socket.write(part, written)), closed]);
  }
  await Promise.race([closed, wait(300)]);
  socket.destroy();
  return text;
};
