/** The device on which the app speaks, and a tone to hear it by. */
import { withTexts } from '../../texts.ts';

const { currentText } = withTexts(
  {
    output: 'Output {{number}}',
    notRouted: 'could not route to the device ({{reason}}). Playing on the default.',
    notPlayed: 'could not play: {{reason}}',
    onDevice: 'playing on the selected device',
    onDefault: 'playing on the system default',
  },
  {
    output: 'Saída {{number}}',
    notRouted: 'não consegui rotear para o dispositivo ({{reason}}). Tocando no padrão.',
    notPlayed: 'falha ao tocar: {{reason}}',
    onDevice: 'tocando no dispositivo selecionado',
    onDefault: 'tocando no padrão do sistema',
  },
);

export interface OutputDevice {
  deviceId: string;
  label: string;
}

export interface ToneResult {
  ok: boolean;
  /** Whether it was played on the chosen device. */
  routed: boolean;
  message: string;
}

const outputs = async () =>
  (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'audiooutput');

/** Devices are nameless until the app may use the microphone: then it asks for it once. */
export const listOutputDevices = async (): Promise<OutputDevice[]> => {
  let devices = await outputs();
  if (devices.some(({ label }) => label === '')) {
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
      for (const track of stream.getTracks()) track.stop();
      devices = await outputs();
    } catch {
      // Refused: they keep their numbers.
    }
  }
  return devices.map(({ deviceId, label }, index) => ({
    deviceId,
    label: label || currentText()('output', { number: index + 1 }),
  }));
};

const SAMPLE_RATE = 8000;
const TONE_HZ = 660;
const TONE_SECONDS = 0.4;

/** A short tone as a WAV file of 8-bit samples. It swells and fades, as a sudden end would click. */
export const testToneDataUrl = (): string => {
  const length = SAMPLE_RATE * TONE_SECONDS;
  const bytes = new Uint8Array(44 + length);
  const view = new DataView(bytes.buffer);
  const write = (at: number, text: string) => bytes.set(new TextEncoder().encode(text), at);
  write(0, 'RIFF');
  view.setUint32(4, 36 + length, true);
  write(8, 'WAVEfmt ');
  view.setUint32(16, 16, true); // length of what describes the samples
  view.setUint16(20, 1, true); // not compressed
  view.setUint16(22, 1, true); // one channel
  view.setUint32(24, SAMPLE_RATE, true);
  view.setUint32(28, SAMPLE_RATE, true); // bytes a second
  view.setUint16(32, 1, true); // bytes a sample
  view.setUint16(34, 8, true); // bits a sample
  write(36, 'data');
  view.setUint32(40, length, true);
  for (let index = 0; index < length; index++) {
    const loudness = Math.sin((Math.PI * index) / length);
    bytes[44 + index] = 128 + 90 * loudness * Math.sin((2 * Math.PI * TONE_HZ * index) / SAMPLE_RATE);
  }
  return `data:audio/wav;base64,${btoa(String.fromCharCode(...bytes))}`;
};

/** Where sound can be sent; older web views lack the function. */
type Sink = { setSinkId?: (deviceId: string) => Promise<void> };

const errorName = (error: unknown) => (error instanceof Error ? error.name : String(error));

export const playTestTone = async (deviceId: string): Promise<ToneResult> => {
  const t = currentText();
  const tone = new Audio(testToneDataUrl());
  const sink: Sink = tone;
  let routed = false;
  if (deviceId && sink.setSinkId) {
    try {
      await sink.setSinkId(deviceId);
      routed = true;
    } catch (error) {
      tone.play().catch(() => {});
      const message = t('notRouted', { reason: errorName(error) });
      return { ok: false, routed, message };
    }
  }
  try {
    await tone.play();
  } catch (error) {
    return { ok: false, routed, message: t('notPlayed', { reason: errorName(error) }) };
  }
  return { ok: true, routed, message: t(routed ? 'onDevice' : 'onDefault') };
};

/** Sends a sound of the app to the chosen device. Where that fails, it stays on the system's own. */
export const applySink = async (sink: HTMLMediaElement | AudioContext, deviceId: string): Promise<void> => {
  if (deviceId) await (sink as Sink).setSinkId?.(deviceId).catch(() => {});
};
