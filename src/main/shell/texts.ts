/** Errors of a request that the window may show. */
import { sentences } from '../common/sentences.ts';

export const say = sentences({
  badInput: { en: 'invalid input', pt: 'entrada inválida' },
  attachmentTooLarge: { en: 'the attachment is over the size limit', pt: 'anexo acima do limite de tamanho' },
  audioTooLarge: { en: 'the audio is over the size limit', pt: 'áudio acima do limite de tamanho' },
  diskFull: {
    en: 'The disk is full: free some space, then try again.',
    pt: 'O disco está cheio: libere espaço e tente de novo.',
  },
  badOutput: {
    en: '{{channel}}: the output does not match its schema',
    pt: '{{channel}}: saída não bate com o schema',
  },
});
