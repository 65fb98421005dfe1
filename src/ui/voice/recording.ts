const MIME_TYPES = ['audio/webm;codecs=opus', 'audio/webm', 'audio/mp4', 'audio/ogg'];

const pickMimeType = () => MIME_TYPES.find((type) => MediaRecorder.isTypeSupported(type));

/** Records from now on. `onStop` gets the whole recording, however it was stopped. */
export const record = (stream: MediaStream, onStop: (recording: Blob) => void): MediaRecorder => {
  const mimeType = pickMimeType();
  const recorder = new MediaRecorder(stream, mimeType ? { mimeType } : {});
  const chunks: Blob[] = [];
  recorder.ondataavailable = ({ data }) => {
    if (data.size > 0) chunks.push(data);
  };
  recorder.onstop = () => onStop(new Blob(chunks, { type: recorder.mimeType }));
  recorder.start();
  return recorder;
};

export const stopTracks = (stream: MediaStream): void => {
  for (const track of stream.getTracks()) track.stop();
};
