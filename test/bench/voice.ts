import { writeFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { aContext } from '../../src/main/assistant/testing.ts';
import { interpretHalvekRules } from '../../src/main/assistant/rules/interpret.ts';
import { startVoiceServices } from '../peers/voiceServices/server.ts';
import { openSound } from '../support/sound.ts';
import { type AppOptions, prepareFolder, until } from '../support/window.ts';
import { openBare, serve } from './bareBrowser.ts';
import { compareCalls, type Comparison } from './compare.ts';
import { cpuOf } from './watching.ts';
import { openWorkbench } from './workbench.ts';

const LISTEN = `navigator.mediaDevices.getUserMedia({ audio: true }).then((stream) => {
  window.context = new AudioContext();
  window.analyser = context.createAnalyser();
  context.createMediaStreamSource(stream).connect(analyser);
  return context.resume();
})`;

const openIdle = async (voiceEnabled: boolean, options: AppOptions = {}) => {
  const app = await openWorkbench(0, options);
  await app.evaluate(`evu.settings.set({ voiceEnabled: ${voiceEnabled}, maestroVoiceEnabled: false })`);
  return app;
};

/** The idle app with the orb, and what the wake listener adds in a silent room, against a bare open microphone. */
const idle = async (): Promise<{ orb: Comparison; listener: Comparison }> => {
  const folder = prepareFolder();
  const sound = await openSound(folder);
  const services = await startVoiceServices();
  const withoutVoice = await openIdle(false);
  const withOrb = await openIdle(true);
  const listening = await openIdle(true, { env: { ...sound.env, ...services.env } });
  await until('the wake listener', () => sound.isMicrophoneOpen());

  writeFileSync(`${folder}/index.html`, '<main id="root"><p>Nothing moves here.</p></main>');
  const address = await serve(folder);
  const pages = [
    await openBare(address, folder, ['env', `PULSE_SERVER=${sound.env.PULSE_SERVER}`]),
    await openBare(address),
  ];
  await pages[0]!.send('Browser.grantPermissions', { permissions: ['audioCapture'] });
  await pages[0]!.evaluate(LISTEN);

  await wait(35_000); // in its first half minute, an app still looks around, which takes more than what is measured here
  const apps = [withoutVoice, withOrb, listening, ...pages];
  const [off, orb, ears, microphone, page] = (await cpuOf(...apps)) as [number, number, number, number, number];
  await sound.end();
  services.stop();
  await Promise.all(apps.map((app) => app.discard()));
  return { orb: { ours: orb, bare: off }, listener: { ours: ears - orb, bare: microphone - page } };
};

const understanding = (length: number) => {
  const texts = [' ', ',', 'and ', 'create a mission with '].map((piece) =>
    piece.repeat(length / piece.length).padEnd(length, 'x'),
  );
  return () => texts.forEach((text) => interpretHalvekRules(text, aContext()));
};

export const voice = async () => ({
  ...(await idle()),
  understanding: await compareCalls(understanding(4000), understanding(400), 200),
});
