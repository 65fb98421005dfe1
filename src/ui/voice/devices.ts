const TRIES = 10;
const TRY_MS = 200;

const hasSound = async () =>
  (await navigator.mediaDevices.enumerateDevices()).some(({ kind }) => kind.startsWith('audio'));

/** After a restart of the sound server the browser has lost all devices, until its process for sound starts anew. */
export const findSound = async (): Promise<void> => {
  if (await hasSound()) return;
  await evu.voice.renewSound();
  for (let tries = 0; tries < TRIES && !(await hasSound()); tries++) {
    await new Promise((resolve) => setTimeout(resolve, TRY_MS));
  }
};

/** `onLost` is called when the device goes, not when its tracks are stopped. */
export const openMicrophone = async (
  audio: MediaTrackConstraints | true = true,
  onLost?: () => void,
): Promise<MediaStream> => {
  await findSound();
  const stream = await navigator.mediaDevices.getUserMedia({ audio });
  if (onLost) stream.getTracks()[0]!.addEventListener('ended', onLost);
  return stream;
};
