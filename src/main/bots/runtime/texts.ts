import { sentences } from '../../common/sentences.ts';

/** Why a bot's CLI cannot answer. */
export const say = sentences({
  notInstalled: {
    en: '{{cli}} is not usable (not installed). Install it and log in once. Settings shows how.',
    pt: 'O {{cli}} não está instalado. Instale-o e faça login uma vez. As Configurações mostram como.',
  },
  needsLogin: {
    en: '{{cli}} is not usable (needs login). Log in once. Settings shows how.',
    pt: 'O {{cli}} está sem login. Faça login uma vez. As Configurações mostram como.',
  },
});
