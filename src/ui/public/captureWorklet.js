// Runs on the audio thread, and hands the microphone's samples to the page. The page's policy lets it come only as a file.
registerProcessor(
  'evu-halvek-capture',
  class EvuHalvekCapture extends AudioWorkletProcessor {
    process([[samples]]) {
      if (samples?.length) this.port.postMessage(samples.slice());
      return true;
    }
  },
);
