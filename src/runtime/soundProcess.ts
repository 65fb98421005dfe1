import { readFile } from 'node:fs/promises';
import type { Session } from './connection.ts';

/**
 * After a restart of Linux's sound server the browser finds no device any more, until its process for sound starts anew.
 * It does so at its next use.
 */
export const endSoundProcess = async (browser: Session): Promise<void> => {
  if (process.platform !== 'linux') return;
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  for (const { id } of processInfo) {
    const command = await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => ''); // it has ended meanwhile
    if (command.includes('audio.mojom.AudioService')) process.kill(id, 'SIGKILL');
  }
};
