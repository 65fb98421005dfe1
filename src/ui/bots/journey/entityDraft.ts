/** A card's form as plain data: how it begins, what is wrong with it, and what saving it means. */
import type { BotJourneyEntity, BotJourneyEntityPatch, BotJourneyStatus } from '@halvek/shared/domain/bot/journey';
import { sanitizeOneLine } from '@halvek/shared/values';

export interface EntityDraft {
  label: string;
  notes: string;
  stageId: string;
  status: BotJourneyStatus;
  nextActionAt: string; // as a date input has it; empty for no wait
  fields: Record<string, string>;
}

export const toLocalInput = (at: number | null): string => {
  const date = new Date(at ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return '';
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
};

/** NaN for what is no time. */
export const fromLocalInput = (text: string): number | null => (text.trim() === '' ? null : Date.parse(text));

export const entityDraft = (entity: BotJourneyEntity): EntityDraft => ({
  label: entity.label,
  notes: entity.notes,
  stageId: entity.stageId,
  status: entity.status,
  nextActionAt: toLocalInput(entity.nextActionAt),
  fields: entity.fields,
});

export const entityDraftValid = ({ label, nextActionAt }: EntityDraft): boolean =>
  label.trim() !== '' && !Number.isNaN(fromLocalInput(nextActionAt));

/** Texts are stored on one line. */
const fold = (text = '') => sanitizeOneLine(text, Infinity);

const differing = <T extends Record<string, string>>(typed: T, stored: T) =>
  Object.fromEntries(Object.entries(typed).filter(([key, value]) => fold(value) !== fold(stored[key]))) as Partial<T>;

/** What the card doesn't hold yet. */
export const buildEntityPatch = (entity: BotJourneyEntity, draft: EntityDraft): BotJourneyEntityPatch | null => {
  const { fields: typedFields, ...typed } = draft;
  const { fields: storedFields, ...stored } = entityDraft(entity);
  const fields = differing(typedFields, storedFields) as Record<string, string>;
  const { nextActionAt, ...rest } = differing(typed, stored);
  const patch = {
    ...rest,
    ...(Object.keys(fields).length > 0 && { fields }),
    ...(nextActionAt !== undefined && { nextActionAt: fromLocalInput(nextActionAt) }),
  };
  return Object.keys(patch).length > 0 ? patch : null;
};
