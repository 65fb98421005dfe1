export { HalvekOverlay } from './HalvekOverlay.tsx';
export { VoiceBar } from './VoiceBar.tsx';
