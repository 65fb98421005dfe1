import { sentences } from '../../common/sentences.ts';

/** What stands in the assistant's pane. */
export const say = sentences({
  fallback: {
    en: '{{preferred}} is not usable on this machine — Halvek started on {{label}} instead.',
    pt: '{{preferred}} não pode ser usado nesta máquina — o Halvek iniciou com {{label}}.',
  },
  exited: { en: 'Halvek exited.', pt: 'O Halvek foi encerrado.' },
});
