import { sentences } from '../common/sentences.ts';

export const say = sentences({
  importDone: {
    en: 'Figma: import finished in {{destination}}.',
    pt: 'Figma: importação concluída em {{destination}}.',
  },
  importFailed: {
    en: 'Figma: import failed in {{destination}} — {{summary}}',
    pt: 'Figma: importação falhou em {{destination}} — {{summary}}',
  },
  received: { en: 'Authorization received', pt: 'Autorização recebida' },
  notCompleted: { en: 'Authorization not completed', pt: 'Autorização não concluída' },
  receivedFrom: {
    en: 'Evu ({{host}}) has received the authorization from {{provider}}{{asUser}}. You can close this tab and go back to the Studio.',
    pt: 'O Evu ({{host}}) recebeu a autorização do {{provider}}{{asUser}}. Pode fechar esta aba e voltar ao Studio.',
  },
  asUser: { en: ' as {{user}}', pt: ' como {{user}}' },
});
