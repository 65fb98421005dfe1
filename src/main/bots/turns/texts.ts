import { sentences } from '../../common/sentences.ts';

export const say = sentences({
  retrying: {
    en: 'The model service is busy. Trying again…',
    pt: 'O serviço do modelo está ocupado. Tentando de novo…',
  },
});
