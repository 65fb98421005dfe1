/** What the person reads or hears of a mission that is watched over. */
import { sentences } from '../common/sentences.ts';

export const say = sentences({
  evidenceTitle: { en: 'Evidence: {{file}}', pt: 'Evidência: {{file}}' },
  evidenceNote: { en: 'evidence found in .evu/evidence/{{file}}', pt: 'evidência detectada em .evu/evidence/{{file}}' },
  reviewer: { en: 'reviewer', pt: 'reviewer' },
  security: { en: 'security agent', pt: 'agente de segurança' },
  reviewerStopped: { en: 'QA has stopped', pt: 'O QA parou' },
  securityStopped: { en: 'The security gate has stopped', pt: 'O gate de segurança parou' },
  terminated: { en: 'left', pt: 'saiu' },
  stalled: { en: 'stalled at a flat cost', pt: 'travou com custo parado' },
  cardPassedOn: {
    en: 'The {{who}} {{from}} {{happened}} while holding the card {{card}}. The card was passed to the {{who}} {{to}}.',
    pt: 'O {{who}} {{from}} {{happened}} segurando o card {{card}}. O card foi passado para o {{who}} {{to}}.',
  },
  cardOrphaned: {
    en: '{{stopped}}: the {{who}} {{from}} {{happened}} and there is no other {{who}}. The card {{card}} has no owner until the maestro opens a {{who}}.',
    pt: '{{stopped}}: o {{who}} {{from}} {{happened}} e não há outro {{who}}. O card {{card}} está sem dono até o maestro abrir um {{who}}.',
  },
  executorWaits: {
    en: 'The mission has stood still for {{minutes}} min: the executor {{label}} is waiting for {{what}}',
    pt: 'A missão está parada há {{minutes}} min: o executor {{label}} está esperando {{what}}',
  },
  decisionWaits: {
    en: 'The mission has been waiting {{minutes}} min for your decision: {{question}}',
    pt: 'A missão continua parada há {{minutes}} min esperando a sua decisão: {{question}}',
  },
  cardWaits: {
    en: 'The mission has been waiting {{minutes}} min for your answer on the card {{card}}: {{question}}{{more}}',
    pt: 'A missão continua parada há {{minutes}} min esperando a sua resposta no card {{card}}: {{question}}{{more}}',
  },
  more: { en: ' (and {{others}} more)', pt: ' (e mais {{others}})' },
  noActivity: {
    en: "The mission has stood still for {{minutes}} min without any activity of the maestro. Check the maestro's pane.",
    pt: 'A missão está parada há {{minutes}} min sem nenhuma atividade do maestro. Verifique o pane do maestro.',
  },
  password: {
    en: 'your password, which only you can type in the pane',
    pt: 'a sua senha, que só você pode digitar no pane',
  },
  answerTo: { en: 'an answer: {{question}}', pt: 'uma resposta: {{question}}' },
  answer: { en: 'an answer', pt: 'uma resposta' },
});
