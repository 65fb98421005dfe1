import { sentences } from '../../common/sentences.ts';

export const say = sentences({
  retrying: {
    en: 'The model service is busy. Trying again…',
    pt: 'O serviço do modelo está ocupado. Tentando de novo…',
  },
  forgotten: {
    en: 'The model service was busy in the middle of the work, and the bot no longer knows how far it had come. Check what is done before you ask again.',
    pt: 'O serviço do modelo ficou ocupado no meio do trabalho, e o bot não sabe mais até onde chegou. Confira o que já foi feito antes de pedir de novo.',
  },
});
