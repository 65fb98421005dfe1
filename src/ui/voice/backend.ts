import { create } from 'zustand';

/** Whether there is a service that turns speech into text; null until the main process has said. */
export const useVoiceBackend = create<{ hasBackend: boolean | null }>()(() => ({ hasBackend: null }));

export const loadVoiceBackend = (): Promise<void> =>
  evu.voice.status().then(
    (status) => useVoiceBackend.setState(status),
    () => {}, // then the first transcription tells
  );
