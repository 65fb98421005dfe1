import { errorText } from '../kit/errors.ts';
import { applySink } from '../settings/voice/audioOutput.ts';
import { analyserOn } from './audioLevels.ts';
import { findSound } from './devices.ts';

interface SpeakOptions {
  missionId?: string | undefined;
  /** The loudspeaker, asked for when the sound is there. Empty: the system's. */
  deviceId?: () => string;
  signal: AbortSignal;
  /** Gets the sound's level while it plays, and null afterwards. */
  onAnalyser: (analyser: AnalyserNode | null) => void;
}

/** From now on the player is heard through that context, and on its loudspeaker. */
const attachPlaybackAnalyser = (player: HTMLAudioElement) => {
  try {
    const context = new AudioContext();
    const source = context.createMediaElementSource(player);
    source.connect(context.destination);
    context.resume().catch(() => {});
    return { context, analyser: analyserOn(source) };
  } catch {
    return null;
  }
};

const play = async (url: string, { deviceId, signal, onAnalyser }: SpeakOptions) => {
  const player = new Audio(url);
  const level = attachPlaybackAnalyser(player);
  const { promise: ended, resolve, reject } = Promise.withResolvers<unknown>();
  signal.addEventListener('abort', resolve);
  try {
    await applySink(level?.context ?? player, deviceId?.() ?? '');
    if (signal.aborted) return;
    onAnalyser(level?.analyser ?? null);
    player.onended = resolve;
    player.onerror = () => reject(new Error(player.error?.message));
    // Without its device it would wait for ever.
    if (level) level.context.onstatechange = () => level.context.state !== 'running' && reject(new Error('no device'));
    player.play().catch(reject);
    await ended;
  } finally {
    signal.removeEventListener('abort', resolve);
    player.pause();
    level?.context.close().catch(() => {});
    if (!signal.aborted) onAnalyser(null);
  }
};

/** Settles when the text has been heard, or could not be. It never fails. */
export const speak = async (text: string, options: SpeakOptions): Promise<void> => {
  if (!text.trim()) return;
  try {
    const search = findSound().catch(() => {}); // it may still be heard
    const { data, mimeType } = await evu.voice.synthesize(text, options.missionId);
    await search;
    if (!options.signal.aborted) await play(`data:${mimeType};base64,${data}`, options);
  } catch (error) {
    console.warn('[voice] could not speak:', errorText(error));
  }
};
