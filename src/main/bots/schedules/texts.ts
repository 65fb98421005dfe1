import { sentences } from '../../common/sentences.ts';

export const say = sentences({
  stopped: { en: 'The run was stopped.', pt: 'A execução foi interrompida.' },
  failed: { en: 'The run failed.', pt: 'A execução falhou.' },
  unapproved: {
    en: '{{from}} may not ask {{to}} without your OK, and nobody answered when it ran. To allow it for good, edit {{from}} → "Permissions".',
    pt: '{{from}} não pode pedir ajuda a {{to}} sem o seu OK, e ninguém respondeu durante a execução. Para permitir sempre, edite {{from}} → "Permissões".',
  },
  signedOut: {
    en: '{{bot}} needed you to sign in to {{account}}, and nobody was there when it ran. Sign in under "Web accounts".',
    pt: '{{bot}} precisava que você entrasse em {{account}}, e não havia ninguém durante a execução. Entre em "Contas web".',
  },
  accountNotAllowed: {
    en: '{{bot}} may not use {{account}} without your OK, and nobody answered when it ran. To allow it for good, edit {{bot}} → "Advanced" → "Your connected web accounts".',
    pt: '{{bot}} não pode usar {{account}} sem o seu OK, e ninguém respondeu durante a execução. Para permitir sempre, edite {{bot}} → "Avançado" → "Suas contas web conectadas".',
  },
  accountInUse: {
    en: '{{bot}} could not work in {{account}}, as its window was in use when it ran. If you have signed in there, press "I\'m logged in" under "Web accounts", or close the window.',
    pt: '{{bot}} não pôde trabalhar em {{account}}, pois a janela da conta estava em uso durante a execução. Se você entrou ali, clique em "Já entrei" em "Contas web", ou feche a janela.',
  },
  noText: { en: 'A fact needs some text.', pt: 'Um fato precisa de algum texto.' },
  factsFull: { en: 'A schedule keeps at most {{max}} facts.', pt: 'Um agendamento guarda no máximo {{max}} fatos.' },
  noStage: { en: '"{{stageId}}" is not a stage of this playbook.', pt: '"{{stageId}}" não é uma etapa deste quadro.' },
  noLabel: { en: 'An entity needs a label.', pt: 'Um cartão precisa de um nome.' },
});
