export { appendDictation } from './appendDictation.ts';
export { AttachmentChips } from './AttachmentChips.tsx';
export { displayName, MAX_MB, toBase64, useAttachments } from './attachments.ts';
export { AudioLevelBars } from './AudioLevelBars.tsx';
export { HalvekOverlay } from './HalvekOverlay.tsx';
export { useDictationInto } from './useDictationInto.ts';
export { useAnyDictationActive, useVoiceDictation } from './useVoiceDictation.ts';
export { VoiceBar } from './VoiceBar.tsx';
