/** A scheduled bot may end its reply with changes to its notes. The person sees how many, not the block. */
const OPEN = '<harness_update>';
const CLOSE = '</harness_update>';

export type HarnessChip =
  | { state: 'invalid' }
  | { state: 'ok'; added: number; updated: number; confirmed: number; removed: number };

export const splitHarnessUpdate = (text: string, streaming = false): { text: string; chip: HarnessChip | null } => {
  const start = text.lastIndexOf(OPEN);
  if (start < 0) return { text, chip: null };
  const before = text.slice(0, start).trimEnd();
  const end = text.indexOf(CLOSE, start);
  if (end < 0) return { text: before, chip: streaming ? null : { state: 'invalid' } };
  const after = text.slice(end + CLOSE.length).trimStart();
  return { text: [before, after].filter(Boolean).join('\n\n'), chip: chipFor(text.slice(start + OPEN.length, end)) };
};

const chipFor = (body: string): HarnessChip => {
  let update: unknown;
  try {
    update = JSON.parse(body);
  } catch {
    return { state: 'invalid' };
  }
  if (typeof update !== 'object' || update === null || Array.isArray(update)) return { state: 'invalid' };
  const lists = update as Record<string, unknown>;
  const count = (name: string) => (Array.isArray(lists[name]) ? lists[name].length : 0);
  return {
    state: 'ok',
    added: count('add'),
    updated: count('update'),
    confirmed: count('confirm'),
    removed: count('remove'),
  };
};
