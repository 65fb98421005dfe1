import { sentences } from '../common/sentences.ts';

export const say = sentences({
  windowTitle: { en: 'Halvek — teaching: {{task}}', pt: 'Halvek — ensinando: {{task}}' },
  webOff: {
    en: 'Teaching needs web sessions, which are switched off.',
    pt: 'Ensinar precisa das sessões web, que estão desligadas.',
  },
  busy: {
    en: 'A recording is already in progress; stop or cancel it first.',
    pt: 'Já há uma gravação em andamento; pare ou cancele antes.',
  },
  startOffSite: { en: 'the start page must be on {{site}}', pt: 'a página inicial precisa estar em {{site}}' },
  noDescription: { en: 'describe what you are going to teach', pt: 'descreva o que você vai ensinar' },
  noWindow: {
    en: 'could not open the recording window: {{cause}}',
    pt: 'não foi possível abrir a janela de gravação: {{cause}}',
  },
  nothingRecorded: { en: 'Nothing was recorded.', pt: 'Nada foi gravado.' },
  /** Names a parameter whose field has no name: small letters without accents. */
  unnamedValue: { en: 'value', pt: 'valor' },
  noDraft: { en: 'this recording has no draft to save yet', pt: 'esta gravação ainda não tem rascunho para salvar' },
  noSteps: { en: 'a skill needs at least one step', pt: 'uma skill precisa de pelo menos um passo' },
  noStepsLeft: {
    en: 'a skill needs at least one step; delete the skill instead',
    pt: 'uma skill precisa de pelo menos um passo; exclua a skill',
  },
  botFull: { en: 'bot "{{name}}" already has {{max}} skills', pt: 'o bot "{{name}}" já tem {{max}} skills' },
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
