/** Scrubs questions. A label that changes by it comes back as the caller's own, so that no caller needs to know. */
import { isObject } from '../common/jsonFields.ts';
import type { OvixAnswer, OvixAnswers, OvixQuestions } from './protocol.ts';
import { freeNames, type OvixRedactOptions, redactOvixState, redactOvixText } from './redact.ts';

/** For each question in which a label has changed: the caller's label by the one that was sent. */
export type OvixLabelMap = ReadonlyMap<string, ReadonlyMap<string, string>>;

const isRecord = (value: unknown): value is Record<string, unknown> =>
  isObject(value) && !Array.isArray(value) && !ArrayBuffer.isView(value) && !(value instanceof String);

const mapValues = <T, U>(record: Readonly<Record<string, T>>, change: (value: T, name: string) => U) =>
  Object.fromEntries(Object.entries(record).map(([name, value]) => [name, change(value, name)]));

/** A label that needs no scrubbing keeps its name; the others yield to it. */
const sendableLabels = (labels: string[], options: OvixRedactOptions): Map<string, string> => {
  const scrubbed = labels.map((label) => redactOvixText(label, options));
  const free = freeNames(labels.filter((label, index) => label === scrubbed[index]));
  return new Map(labels.map((label, index) => [label === scrubbed[index] ? label : free(scrubbed[index]!), label]));
};

export const redactOvixQuestions = (
  questions: OvixQuestions,
  options: OvixRedactOptions = {},
): { questions: OvixQuestions; labelMap: OvixLabelMap } => {
  const labelMap = new Map<string, Map<string, string>>();
  const redact = (value: unknown) => redactOvixState(value, options);
  // Not as a state: a label such as "password" is no field that holds one.
  const redactCriteria = (name: string, type: unknown, criteria: Record<string, unknown>) => {
    if (type !== 'choice') return mapValues(criteria, redact);
    const labels = sendableLabels(Object.keys(criteria), options);
    if (labels.entries().some(([sent, given]) => sent !== given)) labelMap.set(name, labels);
    return Object.fromEntries(labels.entries().map(([sent, given]) => [sent, redact(criteria[given])]));
  };
  const redacted = mapValues(questions, (question: unknown, name) =>
    isRecord(question)
      ? mapValues(question, (value, field) =>
          field === 'criteria' && isRecord(value) ? redactCriteria(name, question.type, value) : redact(value),
        )
      : redact(question),
  );
  return { questions: redacted as OvixQuestions, labelMap };
};

export const restoreOvixChoiceLabels = (answers: OvixAnswers, labelMap: OvixLabelMap): OvixAnswers =>
  mapValues(answers, (answer, name): OvixAnswer => {
    const labels = labelMap.get(name);
    if (answer.type !== 'choice' || !labels?.has(answer.choice)) return answer;
    const given = (sent: string) => labels.get(sent) ?? sent;
    const probabilities =
      answer.probabilities &&
      Object.fromEntries(Object.entries(answer.probabilities).map(([sent, value]) => [given(sent), value]));
    return { ...answer, choice: given(answer.choice), ...(probabilities && { probabilities }) };
  });
