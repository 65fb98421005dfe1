/** A sound server of one's own, with a microphone to speak into and two loudspeakers to listen at. */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { promisify } from 'node:util';
import { until } from './window.ts';

export const openSound = async (folder: string) => {
  const socket = path.join(folder, 'sound');
  const env = { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder, PULSE_SERVER: `unix:${socket}` };
  const run = async (program: string, ...args: string[]) => (await promisify(execFile)(program, args, { env })).stdout;
  const children: ChildProcess[] = [];
  const kill = () => children.filter((child) => child.kill('SIGKILL'));
  process.once('exit', kill); // a script that failed leaves nothing running
  /** Settles when all are gone: another server would not begin beside this one. */
  const end = async () => {
    await Promise.all(kill().map((child) => once(child, 'exit')));
  };
  const start = (program: string, ...args: string[]) => {
    const child = spawn(program, args, { env, stdio: ['ignore', 'pipe', 'ignore'] });
    children.push(child);
    return child;
  };
  const modules = [
    `module-native-protocol-unix socket=${socket} auth-anonymous=1`,
    ...['ear', 'other', 'mouth'].map(
      (name) => `module-null-sink sink_name=${name} sink_properties=device.description=${name}`,
    ),
    'module-remap-source source_name=mic master=mouth.monitor',
  ];
  start('pulseaudio', '-n', '--exit-idle-time=-1', '--disable-shm', ...modules.flatMap((module) => ['-L', module]));
  await until('the sound server', () =>
    run('pactl', 'set-default-source', 'mic').then(
      () => true,
      () => false,
    ),
  );
  await run('pactl', 'set-default-sink', 'ear');

  return {
    end,
    env: { PULSE_SERVER: env.PULSE_SERVER },
    async say(text: string) {
      const file = path.join(folder, 'said.wav');
      await run('espeak-ng', '-a', '180', '-s', '140', '-w', file, text);
      await run('paplay', '-d', 'mouth', '--latency-msec=50', file);
    },
    /** Gives a function that tells for how many seconds there has been sound since. */
    listen(loudspeaker: 'ear' | 'other') {
      let loud = 0;
      const format = ['--format=u8', '--rate=8000', '--channels=1', '--latency-msec=50'];
      start('parec', '-d', `${loudspeaker}.monitor`, ...format).stdout.on('data', (samples: Buffer) => {
        loud += samples.filter((sample) => Math.abs(sample - 128) > 2).length;
      });
      return () => loud / 8000;
    },
    async isMicrophoneOpen() {
      const mic = /^(\d+)\tmic\t/m.exec(await run('pactl', 'list', 'short', 'sources'))![1];
      return new RegExp(`^\\d+\\t${mic}\\t`, 'm').test(await run('pactl', 'list', 'short', 'source-outputs'));
    },
  };
};
