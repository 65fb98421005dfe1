import { sentences } from '../../common/sentences.ts';

export const say = sentences({
  unknownParam: { en: 'unknown parameter "{{name}}"', pt: 'parâmetro desconhecido "{{name}}"' },
  noExample: {
    en: 'parameter "{{name}}" has no example to keep as fixed text; keep the parameter or remove its steps',
    pt: 'o parâmetro "{{name}}" não tem exemplo para guardar como texto fixo; mantenha o parâmetro ou remova os passos dele',
  },
  unknownStep: { en: 'unknown step "{{id}}"', pt: 'passo desconhecido "{{id}}"' },
  sendsNothing: {
    en: 'step "{{id}}" does not send or confirm anything',
    pt: 'o passo "{{id}}" não envia nem confirma nada',
  },
  noText: {
    en: 'step "{{id}}" has no text the skill may keep',
    pt: 'o passo "{{id}}" não tem texto que a skill possa guardar',
  },
  emptyText: { en: 'step "{{id}}": the fixed text is empty', pt: 'passo "{{id}}": o texto fixo está vazio' },
  noName: { en: 'the skill needs a name', pt: 'a skill precisa de um nome' },
});
