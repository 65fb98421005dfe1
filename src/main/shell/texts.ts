/** What went wrong, where the window may show it. */
import { sentences } from '../common/sentences.ts';

export const say = sentences({
  noKey: {
    en: 'Your keyring has not given out the key to your saved passwords and tokens: they stay closed, and new ones last only until the app closes. Unlock the keyring, then close the app and start it again. If the keyring was reset or removed, close the app, delete the file {{file}}, start again, and enter them anew.',
    pt: 'Seu chaveiro não entregou a chave das senhas e dos tokens salvos: eles continuam fechados, e os novos duram só até o app fechar. Desbloqueie o chaveiro; depois feche o app e abra-o de novo. Se o chaveiro foi redefinido ou removido, feche o app, apague o arquivo {{file}}, abra de novo e informe-os outra vez.',
  },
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
