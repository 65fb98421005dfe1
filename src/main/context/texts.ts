import { sentences } from '../common/sentences.ts';

export const say = sentences({
  resetRefused: {
    en: 'Cannot reset the context engine while a mission is running.',
    pt: 'Não é possível resetar o context engine enquanto uma missão está rodando.',
  },
});
