import { sentences } from '../../common/sentences.ts';

/** Why a bot's CLI cannot answer. */
export const say = sentences({
  notInstalled: { en: 'not installed', pt: 'não instalado' },
  needsLogin: { en: 'needs login', pt: 'sem login' },
  unusable: {
    en: '{{cli}} is not usable ({{reason}}). Install it and log in once.',
    pt: 'O {{cli}} não pode ser usado ({{reason}}). Instale-o e faça login uma vez.',
  },
  /** It comes with the app. */
  ownUnusable: { en: 'The {{cli}} is not usable ({{reason}}).', pt: 'O {{cli}} não pode ser usado ({{reason}}).' },
});
