import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { isRunning } from '../../../test/support/isRunning.ts';

test.skipIf(process.platform === 'win32')('a killed app takes its programs with it, and nobody else', async () => {
  const bystander = spawn('sleep', ['60'], { detached: true, stdio: 'ignore' });
  onTestFinished(() => void bystander.kill('SIGKILL'));
  const script = `
    import { spawn } from 'node:child_process';
    import { trackGroup } from '${import.meta.resolve('./processGroup.ts')}';
    const { pid } = spawn('sleep', ['60'], { detached: true, stdio: 'ignore' });
    trackGroup(pid);
    console.log(pid);
    setInterval(() => {}, 1000);`;
  const app = spawn(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, groups: String(bystander.pid), left: String(bystander.pid) }, // any name may be there
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const program = Number(String((await once(app.stdout, 'data'))[0]));
  expect(isRunning(program)).toBe(true);

  const end = once(app, 'exit');
  app.kill('SIGKILL');
  await end;
  await expect.poll(() => isRunning(program)).toBe(false);
  await new Promise((resolve) => setTimeout(resolve, 1500)); // it ends what is left after a second
  expect(bystander.signalCode).toBeNull();
});
