/** The desktop's service on a real display with ten windows, against the programs beneath it. */
import { execFile } from 'node:child_process';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { readScene } from '../../src/main/desktopControl/bots/scene.ts';
import { encodeScreenshot } from '../../src/main/desktopControl/capture/capture.ts';
import { LinuxDesktopDriver } from '../../src/main/desktopControl/drivers/linux/driver.ts';
import { DesktopControlService } from '../../src/main/desktopControl/service.ts';
import { openDesktop } from '../peers/desktop/desktop.ts';
import { startBrowser } from '../web/startBrowser.ts';
import { compareCalls } from './compare.ts';

const SCRIPT = path.join(import.meta.dirname, '../../src/main/desktopControl/drivers/linux/elements.py');

export const desktop = async () => {
  const screen = await openDesktop(Array.from({ length: 9 }, (_, number) => `Page ${number}`));
  const env = { ...screen.env, PATH: '/usr/bin:/bin' };
  const service = new DesktopControlService(new LinuxDesktopDriver(env));
  const notes = `${JSON.stringify({ id: 1, op: 'list', title: 'Notes', pid: null, limit: 200 })}\n`;
  const bareScript = () =>
    new Promise((done, fail) => {
      const read = execFile('python3', ['-I', SCRIPT], { env }, (error, out) => (error ? fail(error) : done(out)));
      read.stdin!.end(notes);
    });
  const browser = await startBrowser();
  /** As a bot gets it: small enough for a model. */
  const screenshot = async () => {
    const shot = await service.screenshot();
    if (!shot.ok) throw new Error(shot.message);
    const { mimeType } = await encodeScreenshot(browser.window, shot.path);
    if (mimeType !== 'image/jpeg') throw new Error('The picture was not encoded');
    await rm(shot.path);
  };
  try {
    await service.activateWindow(screen.notesId);
    return {
      click: await compareCalls(
        () => service.click(500, 600, 'left', false),
        () => screen.xdotool('mousemove', 500, 600, 'click', 1),
        20,
      ),
      elements: await compareCalls(() => readScene(service), bareScript, 12),
      screenshot: await compareCalls(screenshot, () => screen.run('scrot', '-o', browser.file('bare.png')), 12),
    };
  } finally {
    await Promise.all([screen.close(), browser.close()]);
  }
};
