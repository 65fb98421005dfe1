/** Drops the answers that do not fit the question that was asked. */
import { own } from '@halvek/shared/values';
import type { OvixAnswer, OvixAnswers, OvixQuestion, OvixQuestions } from './protocol.ts';

export type OvixAnswerRejection = 'unsolicited' | 'wrong_type' | 'unoffered_choice' | 'off_rubric_score';

export const isOvixScoreOnRubric = (score: number, levels: number): boolean =>
  Number.isInteger(levels) && score >= 0 && score <= levels - 1;

const rejectionOf = (answer: OvixAnswer, question: OvixQuestion | undefined): OvixAnswerRejection | null => {
  if (!question) return 'unsolicited';
  if (answer.type === 'choice' && question.type === 'choice') {
    return Object.hasOwn(question.criteria, answer.choice) ? null : 'unoffered_choice';
  }
  if (answer.type === 'score' && question.type === 'score') {
    return isOvixScoreOnRubric(answer.score, question.criteria.length) ? null : 'off_rubric_score';
  }
  return answer.type === question.type ? null : 'wrong_type';
};

export const filterOvixAnswers = (answers: OvixAnswers, questions?: OvixQuestions) => {
  const kept = new Map<string, OvixAnswer>();
  const rejected = new Map<string, OvixAnswerRejection>();
  for (const [name, answer] of Object.entries(answers)) {
    const rejection = questions && rejectionOf(answer, own(questions, name));
    if (rejection) rejected.set(name, rejection);
    else kept.set(name, answer);
  }
  return { answers: Object.fromEntries(kept), rejected: Object.fromEntries(rejected) };
};
