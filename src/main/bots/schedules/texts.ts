import { sentences } from '../../common/sentences.ts';

export const say = sentences({
  stopped: { en: 'The run was stopped.', pt: 'A execução foi interrompida.' },
  failed: { en: 'The run failed.', pt: 'A execução falhou.' },
  noText: { en: 'A fact needs some text.', pt: 'Um fato precisa de algum texto.' },
  factsFull: { en: 'A schedule keeps at most {{max}} facts.', pt: 'Um agendamento guarda no máximo {{max}} fatos.' },
  noStage: { en: '"{{stageId}}" is not a stage of this playbook.', pt: '"{{stageId}}" não é uma etapa deste quadro.' },
  noLabel: { en: 'An entity needs a label.', pt: 'Um cartão precisa de um nome.' },
  optOutsFull: {
    en: 'The do-not-contact list is full ({{max}} keys): clear the board before opting out another entity.',
    pt: 'A lista de não contatar está cheia ({{max}} chaves): limpe o quadro antes de incluir mais alguém nela.',
  },
});
