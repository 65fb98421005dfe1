export { appendDictation } from './appendDictation.ts';
export { AttachmentChips } from './AttachmentChips.tsx';
export { displayName, MAX_MB, toBase64, useAttachments } from './attachments.ts';
export { AudioLevelBars } from './AudioLevelBars.tsx';
export { DictationButton } from './DictationButton.tsx';
export { useDictation } from './useDictation.ts';
export { useAnyDictationActive, useVoiceDictation } from './useVoiceDictation.ts';
export { VoiceBar } from './VoiceBar.tsx';
