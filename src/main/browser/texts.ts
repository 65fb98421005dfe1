/** The lines of a browser pane's log. */
import { sentences } from '../common/sentences.ts';

export const say = sentences({
  navigationRefused: {
    en: "✗ the page's navigation was refused ({{reason}}) — {{url}}",
    pt: '✗ navegação da página recusada ({{reason}}) — {{url}}',
  },
  redirectRefused: {
    en: '✗ redirect refused ({{reason}}) — {{url}}',
    pt: '✗ redirecionamento recusado ({{reason}}) — {{url}}',
  },
  targetMoved: {
    en: '✗ click ({{x}}, {{y}}) — the page moved the target; nothing was sent',
    pt: '✗ click ({{x}}, {{y}}) — a página mexeu no alvo; nada foi enviado',
  },
  key: { en: '→ key {{key}}', pt: '→ tecla {{key}}' },
  typingStopped: {
    en: '✗ typing stopped after {{typed}} of {{total}} characters',
    pt: '✗ digitação interrompida após {{typed}} de {{total}} caracteres',
  },
  typingRefused: {
    en: '✗ nothing typed: no field took the {{total}} characters',
    pt: '✗ nada foi digitado: nenhum campo aceitou os {{total}} caracteres',
  },
  type: { en: '→ type "{{text}}"', pt: '→ digitar "{{text}}"' },
  ready: { en: '▸ browser ready', pt: '▸ navegador pronto' },
  windowClosed: { en: '▸ session window closed', pt: '▸ janela da sessão fechada' },
  windowGone: {
    en: 'The window was closed before it was ready.',
    pt: 'A janela foi fechada antes de ficar pronta.',
  },
  noWindow: { en: 'There is no window to hold the browser.', pt: 'Sem janela para ancorar o navegador.' },
  commentsOn: { en: '✎ comment mode on', pt: '✎ modo comentário ligado' },
  commentsOff: { en: '✎ comment mode off', pt: '✎ modo comentário desligado' },
  annotationFailed: { en: '✗ annotation: {{reason}}', pt: '✗ anotação: {{reason}}' },
  navigate: { en: '→ navigate {{url}}', pt: '→ navegar {{url}}' },
  unanswered: {
    en: '✗ the page asked, and nobody answered: {{text}}',
    pt: '✗ a página perguntou, e ninguém respondeu: {{text}}',
  },
  sendsAgain: { en: 'Send the form again?', pt: 'Enviar o formulário de novo?' },
  unsaved: {
    en: 'The page holds text that is not saved, so it was not left.',
    pt: 'A página tem texto que não foi salvo, por isso continua aberta.',
  },
  downloaded: { en: '{{name}} is in {{folder}}', pt: '{{name}} está em {{folder}}' },
  notDownloaded: {
    en: '{{name}} was not saved: the download broke off. Download it again.',
    pt: '{{name}} não foi salvo: o download foi interrompido. Baixe de novo.',
  },
  untitled: { en: '(untitled)', pt: '(sem título)' },
  loadFailed: { en: '✗ failed: {{reason}} ({{code}}) — {{url}}', pt: '✗ falhou: {{reason}} ({{code}}) — {{url}}' },
  crashed: { en: '✗ the page has crashed: reload it', pt: '✗ a página caiu: recarregue-a' },
});
