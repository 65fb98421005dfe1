/** What the person has written on a card stays theirs: a run that reads the old source again must not write it back. */
import type { BotJourneyEntity as Entity } from '@halvek/shared/domain/bot/journey';
import { own } from '@halvek/shared/values';

type Values = Record<string, string>;
const FIELD = 'fields.';

const valuesOf = ({ status, label, notes, fields }: Entity): Values => ({
  status,
  label,
  notes,
  ...Object.fromEntries(Object.entries(fields).map(([key, value]) => [FIELD + key, value])),
});

const changesOf = (before: Entity, after: Entity) => {
  const [old, next] = [valuesOf(before), valuesOf(after)];
  return Object.keys({ ...old, ...next })
    .map((name) => ({ name, from: own(old, name) ?? '', to: own(next, name) ?? '' }))
    .filter(({ from, to }) => from !== to);
};

/** For a change that comes from the person. */
export const asTheirs = (before: Entity, after: Entity): Entity => {
  const at = Date.now();
  const changes = changesOf(before, after).map(({ name, from, to }) => [name, { at, from, to }]);
  return { ...after, corrections: { ...before.corrections, ...Object.fromEntries(changes) } };
};

/** To the person's notes a bot may add; what they have emptied, it may fill with anything but the old. */
const hasTheirs = (value: string, { name, from, to }: { name: string; from: string; to: string }) => {
  const has = (text: string) => (name === 'notes' ? value.includes(text) : value === text);
  return to ? has(to) : !has(from);
};

/** What the card still has of the person's words. */
export const theirWords = (entity: Entity) => {
  const values = valuesOf(entity);
  return Object.entries(entity.corrections)
    .map(([name, correction]) => ({ name, ...correction }))
    .filter((correction) => hasTheirs(own(values, correction.name) ?? '', correction));
};

/** When the person has ended this status, if a bot must not set it again. Who asks to be left alone is heard each time. */
export const endedByPerson = ({ corrections }: Entity, status: Entity['status']): number | null => {
  const last = own(corrections, 'status');
  return last?.from === status && (status === 'won' || status === 'lost') ? last.at : null;
};

/** Splits a bot's change: `spared` is the card with it, but for the person's words that it would drop, named in `dropped`. */
export const spareTheirs = (before: Entity, after: Entity) => {
  const theirs = theirWords(before).filter(({ name }) => name !== 'status');
  const dropped = changesOf(before, after).filter(({ name, to }) =>
    theirs.some((correction) => correction.name === name && !hasTheirs(to, correction)),
  );
  const values = { ...valuesOf(after), ...Object.fromEntries(dropped.map(({ name, from }) => [name, from])) };
  const fields = Object.entries(values).flatMap(([name, value]) =>
    name.startsWith(FIELD) && value ? [[name.slice(FIELD.length), value]] : [],
  );
  const spared: Entity = {
    ...after,
    label: values.label!,
    notes: values.notes!,
    fields: Object.fromEntries(fields),
  };
  return { spared, dropped: dropped.map(({ name }) => name) };
};
