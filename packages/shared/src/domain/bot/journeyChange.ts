/** The fixed wording in which a card's timeline keeps a change, and the way back, so that it can be shown in any language. */
export type JourneyChange =
  | { kind: 'stage' | 'stageRemoved' | 'status' | 'botStatus'; from: string; to: string }
  | { kind: 'notBefore' | 'postponed'; at: number }
  | { kind: 'fields'; keys: string[] }
  | { kind: keyof typeof PLAIN };

const PLAIN = {
  pauseTaken: 'pause taken over by the person',
  label: 'label edited',
  notes: 'notes edited',
  notBeforeCleared: 'not-before cleared',
};

const write = (change: JourneyChange): string => {
  switch (change.kind) {
    case 'stageRemoved':
      return `stage "${change.from}" was removed; moved to "${change.to}"`;
    case 'stage':
    case 'status':
      return `${change.kind} ${change.from} → ${change.to}`;
    case 'botStatus':
      return `${change.from} → ${change.to}`;
    case 'notBefore':
      return `not before ${new Date(change.at).toISOString()}`;
    case 'postponed':
      return `nothing before ${new Date(change.at).toISOString()}`;
    case 'fields':
      return `fields edited: ${change.keys.join(', ')}`;
    default:
      return PLAIN[change.kind];
  }
};

export const writeChanges = (...changes: JourneyChange[]): string => changes.map(write).join('; ');

const read = (text: string): JourneyChange | string => {
  const [, what, from, to] = /^(?:(stage|status) )?(\S+) → (\S+)$/.exec(text) ?? [];
  if (from && to) return { kind: (what as 'stage' | 'status' | undefined) ?? 'botStatus', from, to };
  const [, word, time = ''] = /^(not|nothing) before (\S+Z)$/.exec(text) ?? [];
  if (Date.parse(time)) return { kind: word === 'not' ? 'notBefore' : 'postponed', at: Date.parse(time) };
  const [, keys] = /^fields edited: (.+)$/.exec(text) ?? [];
  if (keys) return { kind: 'fields', keys: keys.split(', ') };
  const kind = (Object.keys(PLAIN) as (keyof typeof PLAIN)[]).find((name) => PLAIN[name] === text);
  return kind ? { kind } : text;
};

/** What is none of ours comes back as it was written. */
export const readChanges = (text: string): (JourneyChange | string)[] => {
  const [, from, to] = /^stage "(.+)" was removed; moved to "(.+)"$/.exec(text) ?? [];
  return from && to ? [{ kind: 'stageRemoved', from, to }] : text.split('; ').map(read);
};
