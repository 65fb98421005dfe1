/** What the person reads or hears of the agents' calls. */
import { sentences } from '../common/sentences.ts';

export const say = sentences({
  evidenceTitle: { en: 'Automatic evidence: {{tool}} {{time}}', pt: 'Evidência automática: {{tool}} {{time}}' },
  evidenceNote: { en: 'automatic evidence attached by {{tool}}', pt: 'evidência automática anexada por {{tool}}' },
  taskDone: { en: 'Task done: {{title}}.{{detail}}', pt: 'Tarefa concluída: {{title}}.{{detail}}' },
  taskFailed: { en: 'Task failed: {{title}}.{{detail}}', pt: 'Tarefa falhou: {{title}}.{{detail}}' },
  cardProblem: { en: "I found a problem in the card '{{title}}'.", pt: "Encontrei um problema no card '{{title}}'." },
  cardDone: { en: "The card '{{title}}' is done.", pt: "Card '{{title}}' concluído." },
  needsDecision: {
    en: 'Executor {{paneLabel}} needs a decision: {{what}}',
    pt: 'Executor {{paneLabel}} precisa de uma decisão: {{what}}',
  },
  needsDecisionSpoken: {
    en: 'The executor {{paneLabel}} needs a decision: {{what}}',
    pt: 'O executor {{paneLabel}} precisa de uma decisão: {{what}}',
  },
  stuckSpoken: { en: 'The executor {{paneLabel}} is stuck: {{what}}', pt: 'O executor {{paneLabel}} travou: {{what}}' },
  branchSwitched: {
    en: 'Your project has the branch "{{branch}}" checked out now, for a merge, and no longer "{{earlier}}". Your next commit lands there.',
    pt: 'Seu projeto agora está no branch "{{branch}}", por causa de um merge, e não mais em "{{earlier}}". Seu próximo commit vai para lá.',
  },
  withChoices: { en: '{{question}} Options: {{choices}}.', pt: '{{question}} Opções: {{choices}}.' },
  close: { en: 'Close', pt: 'Encerrar' },
  keepOpen: { en: 'Continue', pt: 'Continuar' },
  askSpoken: { en: 'I need a decision from you: {{asked}}', pt: 'Preciso de uma decisão sua: {{asked}}' },
});
