/** The columns of a board, and the fields of its cards. */
import {
  BOT_JOURNEY_FIELD_LABEL_MAX,
  BOT_JOURNEY_FIELD_VALUE_MAX,
  BOT_JOURNEY_MAX_FIELDS,
  BOT_JOURNEY_MAX_STAGES,
  BOT_JOURNEY_STAGE_GOAL_MAX,
  BOT_JOURNEY_STAGE_ID_MAX,
  BOT_JOURNEY_STAGE_NAME_MAX,
  type BotJourneyField,
  BotJourneyPlaybook,
  type BotJourneyPlaybookInput,
} from '@halvek/shared/domain/bot/journey';
import { own, sanitizeOneLine } from '@halvek/shared/values';
import { quote } from './quote.ts';
import { refuse } from './refusal.ts';

type Values = Readonly<Record<string, string>>;

const stageSlug = (name: string) =>
  name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, BOT_JOURNEY_STAGE_ID_MAX)
    .replace(/-$/, '') || 'stage';
const stageName = (name: string) =>
  sanitizeOneLine(name, BOT_JOURNEY_STAGE_NAME_MAX) || refuse('INVALID', 'Every stage needs a name.');
const fieldLabel = ({ key, label }: BotJourneyField) =>
  sanitizeOneLine(label, BOT_JOURNEY_FIELD_LABEL_MAX) || refuse('INVALID', `Field "${key}" needs a label.`);
const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

export const buildPlaybook = (
  input: BotJourneyPlaybookInput,
  origin: 'user' | 'bot',
  now: number,
): BotJourneyPlaybook => {
  // The given ids first: a new column must not take that of a saved one which stands after it.
  const taken = new Set<string>();
  for (const id of input.stages.flatMap((stage) => stage.id ?? [])) {
    if (taken.has(id)) refuse('INVALID', `Stage id "${id}" appears twice.`);
    taken.add(id);
  }
  const freeId = (slug: string) => {
    let id = slug;
    for (let number = 2; taken.has(id); number++) id = `${slug.slice(0, BOT_JOURNEY_STAGE_ID_MAX - 3)}-${number}`;
    taken.add(id);
    return id;
  };
  const { data, error } = BotJourneyPlaybook.safeParse({
    stages: input.stages.map(({ id, name, goal = '', minWaitMinutes }) => ({
      id: id ?? freeId(stageSlug(stageName(name))),
      name: stageName(name),
      goal: sanitizeOneLine(goal, BOT_JOURNEY_STAGE_GOAL_MAX),
      minWaitMinutes,
    })),
    fields: input.fields?.map((field) => ({ key: field.key, label: fieldLabel(field) })),
    maxNewPerRun: input.maxNewPerRun,
    origin,
    updatedAt: now,
  });
  return data ?? refuse('INVALID', error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; '));
};

/** Only adds, at the end: what is there belongs to the person. */
export const extendPlaybook = (old: BotJourneyPlaybook, additions: Partial<BotJourneyPlaybookInput>, now: number) => {
  const stages: BotJourneyPlaybookInput['stages'] = [...old.stages];
  const fields = [...old.fields];
  const skipped: string[] = [];
  for (const stage of additions.stages ?? []) {
    const name = stageName(stage.name);
    if (stages.some((other) => isSame(other.name, name))) skipped.push(`stage "${name}" already exists`);
    else stages.push({ ...stage, name });
  }
  for (const field of additions.fields ?? []) {
    const label = fieldLabel(field);
    const known = fields.find(({ key }) => key === field.key);
    if (!known) fields.push({ key: field.key, label });
    else if (isSame(known.label, label)) skipped.push(`field "${field.key}" already exists`);
    else refuse('INVALID', `Field "${field.key}" already exists as "${known.label}"; a bot cannot rename it.`);
  }
  if (stages.length > BOT_JOURNEY_MAX_STAGES)
    refuse('INVALID', `A playbook has at most ${BOT_JOURNEY_MAX_STAGES} stages (it has ${old.stages.length}).`);
  if (fields.length > BOT_JOURNEY_MAX_FIELDS)
    refuse('INVALID', `A playbook has at most ${BOT_JOURNEY_MAX_FIELDS} fields (it has ${old.fields.length}).`);
  const playbook = buildPlaybook({ stages, fields, maxNewPerRun: old.maxNewPerRun }, old.origin, now);
  return {
    playbook,
    addedStages: playbook.stages.slice(old.stages.length).map(({ id }) => id),
    addedFields: fields.slice(old.fields.length).map(({ key }) => key),
    skipped,
  };
};

export const stageIndex = (playbook: BotJourneyPlaybook | null, stageId: string): number =>
  playbook?.stages.findIndex(({ id }) => id === stageId) ?? -1;

export const nextStageOf = (playbook: BotJourneyPlaybook | null, stageId: string): string | null =>
  (stageIndex(playbook, stageId) >= 0 && playbook?.stages[stageIndex(playbook, stageId) + 1]?.id) || null;

/** Where the cards of a removed column go: back to the nearest one that is left. */
export const fallbackStage = (old: BotJourneyPlaybook | null, next: BotJourneyPlaybook, removedId: string): string => {
  const before = old?.stages.slice(0, Math.max(0, stageIndex(old, removedId)));
  return (before?.findLast(({ id }) => stageIndex(next, id) >= 0) ?? next.stages[0]!).id;
};

/** A null or empty value clears its field. Values of fields that are no longer declared are dropped. */
export const mergeFields = (
  declared: readonly BotJourneyField[],
  current: Values,
  patch: Readonly<Record<string, string | null>> = {},
) => {
  const keys = declared.map(({ key }) => key);
  const unknown = Object.keys(patch).filter((key) => !keys.includes(key));
  if (unknown.length > 0) {
    refuse(
      'UNKNOWN_FIELD',
      `Undeclared field(s): ${unknown.map((key) => quote(key, 40)).join(', ')}. The playbook declares: ${keys.join(', ') || 'none'}. Add a field with journey_playbook_extend first.`,
    );
  }
  const before = (key: string) => own(current, key) ?? '';
  const after = (key: string) =>
    Object.hasOwn(patch, key) ? sanitizeOneLine(patch[key] ?? '', BOT_JOURNEY_FIELD_VALUE_MAX) : before(key);
  return {
    fields: Object.fromEntries(keys.filter(after).map((key) => [key, after(key)])),
    changed: keys.filter((key) => after(key) !== before(key)),
  };
};
