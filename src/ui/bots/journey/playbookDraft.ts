import {
  BOT_JOURNEY_DEFAULT_MAX_NEW_PER_RUN,
  BOT_JOURNEY_FIELD_KEY_MAX,
  BOT_JOURNEY_FIELD_LABEL_MAX,
  BOT_JOURNEY_MAX_NEW_PER_RUN,
  BOT_JOURNEY_MAX_WAIT_MINUTES,
  BOT_JOURNEY_STAGE_GOAL_MAX,
  BOT_JOURNEY_STAGE_NAME_MAX,
  type BotJourneyField,
  type BotJourneyPlaybook,
  type BotJourneyPlaybookInput,
} from '@halvek/shared/domain/bot/journey';
import { type BotScheduleUnit, MINUTES_PER_UNIT } from '@halvek/shared/domain/bot/schedule';
import { hasErrors, textError } from '../schedules/draft.ts';
import { splitWait } from '../schedules/interval.ts';

/** Numbers are kept as typed. Only what is saved has an `id` or a `key`. */
export interface StageDraft {
  localKey: string;
  id?: string;
  name: string;
  goal: string;
  value: string;
  unit: BotScheduleUnit;
}
export interface FieldDraft {
  localKey: string;
  key?: string;
  label: string;
}
export interface PlaybookDraft {
  /** The saved rows that there were when it was last changed. */
  known: string[];
  stages: StageDraft[];
  fields: FieldDraft[];
  maxNewPerRun: string;
}

const newKey = () => `new:${crypto.randomUUID()}`; // no stage id has a colon
export const emptyStage = (): StageDraft => ({ localKey: newKey(), name: '', goal: '', value: '0', unit: 'days' });
export const emptyField = (): FieldDraft => ({ localKey: newKey(), label: '' });

const fieldKey = ({ key }: BotJourneyField) => `field:${key}`;

export const draftFromPlaybook = (playbook: BotJourneyPlaybook | null): PlaybookDraft => ({
  known: playbook ? [...playbook.stages.map(({ id }) => id), ...playbook.fields.map(fieldKey)] : [],
  stages: playbook?.stages.map(({ id, name, goal, minWaitMinutes }) => {
    const { value, unit } = splitWait(minWaitMinutes);
    return { localKey: id, id, name, goal, value: String(value), unit };
  }) ?? [emptyStage(), emptyStage()],
  fields: playbook?.fields.map((field) => ({ localKey: fieldKey(field), ...field })) ?? [],
  maxNewPerRun: String(playbook?.maxNewPerRun ?? BOT_JOURNEY_DEFAULT_MAX_NEW_PER_RUN),
});

/** With what the bot has added since these rows were changed: saving them would take it away again. */
export const withAdded = (draft: PlaybookDraft, latest: PlaybookDraft): PlaybookDraft => {
  const isAdded = ({ localKey }: { localKey: string }) =>
    latest.known.includes(localKey) && !draft.known.includes(localKey);
  return {
    ...draft,
    stages: [...draft.stages, ...latest.stages.filter(isAdded)],
    fields: [...draft.fields, ...latest.fields.filter(isAdded)],
  };
};

const parseWhole = (text: string): number | null => (/^\d+$/.test(text.trim()) ? Number(text) : null);

const joinWait = ({ value, unit }: StageDraft): number => (parseWhole(value) ?? 0) * MINUTES_PER_UNIT[unit];

const waitError = (stage: StageDraft) => {
  if (parseWhole(stage.value) === null) return 'invalid';
  return joinWait(stage) > BOT_JOURNEY_MAX_WAIT_MINUTES ? 'tooLong' : undefined;
};

/** The buttons keep the numbers of stages and fields within their bounds. */
export const validateDraft = ({ stages, fields, maxNewPerRun }: PlaybookDraft) => {
  const maxNew = parseWhole(maxNewPerRun) ?? 0;
  return {
    perStage: stages.map(
      (stage) =>
        ({
          name: textError(stage.name, BOT_JOURNEY_STAGE_NAME_MAX),
          goal: stage.goal.trim().length > BOT_JOURNEY_STAGE_GOAL_MAX,
          wait: stage === stages.at(-1) ? undefined : waitError(stage), // nothing follows the last one
        }) as const,
    ),
    perField: fields.map(({ label }) => textError(label, BOT_JOURNEY_FIELD_LABEL_MAX)),
    maxNew: maxNew < 1 || maxNew > BOT_JOURNEY_MAX_NEW_PER_RUN,
  };
};
export type PlaybookDraftErrors = ReturnType<typeof validateDraft>;

export const draftIsValid = ({ perStage, perField, maxNew }: PlaybookDraftErrors): boolean =>
  !maxNew && !hasErrors(perField) && !perStage.some(hasErrors);

/** A field's key, with room left for a number. */
export const slug = (label: string): string => {
  const words = label.normalize('NFD').replace(/[\u0300-\u036f]/g, '');
  const key = (words.toLowerCase().match(/[a-z0-9]+/g) ?? [])
    .join('_')
    .slice(0, BOT_JOURNEY_FIELD_KEY_MAX - 4)
    .replace(/_$/, '');
  return key === '' || key === 'constructor' ? 'campo' : key;
};

const draftFieldsToInput = (fields: readonly FieldDraft[]): BotJourneyField[] => {
  const taken = new Set(fields.map(({ key }) => key));
  const freeKey = (base: string) => {
    let key = base;
    for (let n = 2; taken.has(key); n++) key = `${base}_${n}`;
    taken.add(key);
    return key;
  };
  return fields.map(({ key, label }) => ({ key: key ?? freeKey(slug(label)), label: label.trim() }));
};

export const draftToInput = ({ stages, fields, maxNewPerRun }: PlaybookDraft): BotJourneyPlaybookInput => ({
  stages: stages.map((stage) => ({
    ...(stage.id !== undefined && { id: stage.id }),
    name: stage.name.trim(),
    goal: stage.goal.trim(),
    minWaitMinutes: waitError(stage) ? 0 : joinWait(stage),
  })),
  fields: draftFieldsToInput(fields),
  maxNewPerRun: parseWhole(maxNewPerRun) ?? BOT_JOURNEY_DEFAULT_MAX_NEW_PER_RUN,
});

export const draftIsDirty = (draft: PlaybookDraft, playbook: BotJourneyPlaybook | null): boolean =>
  !playbook || JSON.stringify(draftToInput(draft)) !== JSON.stringify(draftToInput(draftFromPlaybook(playbook)));

/** Swaps a row with its neighbour. */
export const moveRow = <T>(rows: T[], index: number, direction: -1 | 1): T[] => {
  const other = rows[index + direction];
  return other ? rows.with(index + direction, rows[index]!).with(index, other) : rows;
};
