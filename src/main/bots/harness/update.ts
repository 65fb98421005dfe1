/** What a run writes back into its schedule's notes, at the end of its reply. */
import { randomUUID } from 'node:crypto';
import {
  BOT_HARNESS_FACT_MAX_CHARS,
  BOT_HARNESS_MAX_FACTS,
  BOT_HARNESS_MAX_OPS,
  BOT_HARNESS_MAX_TAKEN_BACK,
  type BotHarness,
  type BotHarnessFact,
  BotHarnessFactKind,
} from '@halvek/shared/domain/bot/harness';
import { z } from 'zod';
import { sanitizeOneLine } from '@halvek/shared/values';

export const NO_CHANGES = { added: 0, updated: 0, confirmed: 0, removed: 0, rejected: 0 };

export const sanitizeFactText = (text: string): string => sanitizeOneLine(text, BOT_HARNESS_FACT_MAX_CHARS);
const normalizeFactText = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
const isSameText = (a: string, b: string) => normalizeFactText(a) === normalizeFactText(b);

/** For a note that the person has removed, or written anew. */
export const takeBack = (texts: readonly string[], text: string): string[] =>
  [...texts.filter((other) => !isSameText(other, text)), text].slice(-BOT_HARNESS_MAX_TAKEN_BACK);

/** What stands among the notes again is no longer taken back. */
export const stillTakenBack = ({ facts, takenBack }: Pick<BotHarness, 'facts' | 'takenBack'>): string[] =>
  takenBack.filter((text) => !facts.some((fact) => isSameText(fact.text, text)));

const FactText = z.string().transform(sanitizeFactText).refine(Boolean);
const Addition = z.object({ kind: BotHarnessFactKind, text: FactText });
const Rewrite = z
  .object({ id: z.string(), kind: BotHarnessFactKind.optional(), text: FactText.optional() })
  .refine(({ kind, text }) => kind !== undefined || text !== undefined);

/** The content of the reply's last block; undefined without one, null when it is no object. */
const lastBlock = (reply: string): Record<string, unknown> | null | undefined => {
  // Without an opening tag inside, so that many unclosed ones cost no more than one.
  const content = [...reply.matchAll(/<harness_update>((?:(?!<harness_update>).)*?)<\/harness_update>/gis)]
    .at(-1)?.[1]
    ?.trim();
  if (content === undefined) return undefined;
  try {
    const value = JSON.parse(/^```(?:json)?(.*)```$/is.exec(content)?.[1] ?? content);
    return typeof value === 'object' && !Array.isArray(value) ? value : null;
  } catch {
    return null;
  }
};

export const parseHarnessUpdate = (reply: string) => {
  const block = lastBlock(reply);
  let rejected = block === null ? 1 : 0;
  let allowance = BOT_HARNESS_MAX_OPS;
  const list = <T>(name: string, entry: z.ZodType<T>): T[] => {
    const given = block?.[name];
    if (given === undefined) return [];
    const entries: unknown[] = Array.isArray(given) ? given : [];
    const valid = entries.slice(0, allowance).flatMap((each) => entry.safeParse(each).data ?? []);
    allowance = Math.max(0, allowance - entries.length);
    rejected += Array.isArray(given) ? entries.length - valid.length : 1;
    return valid;
  };
  const operations = {
    add: list('add', Addition),
    update: list('update', Rewrite),
    confirm: list('confirm', z.string()),
    remove: list('remove', z.string()),
  };
  return { ...operations, rejected };
};

const isBots = ({ pinned, origin }: BotHarnessFact) => !pinned && origin === 'bot';

/** The note that makes room for a new one. */
export const lowestValue = (facts: readonly BotHarnessFact[]): BotHarnessFact | undefined =>
  facts
    .filter(isBots)
    .sort((a, b) => a.confirmations - b.confirmations || Date.parse(a.updatedAt) - Date.parse(b.updatedAt))[0];

export const newFact = (
  { scheduleId, botId }: BotHarness,
  fields: Pick<BotHarnessFact, 'kind' | 'text' | 'origin' | 'sourceRun'>,
  now: string,
): BotHarnessFact => ({
  id: randomUUID(),
  scheduleId,
  botId,
  pinned: false,
  confirmations: 0,
  createdAt: now,
  updatedAt: now,
  ...fields,
});

export const applyHarnessUpdate = (
  harness: BotHarness,
  update: ReturnType<typeof parseHarnessUpdate>,
  run: { runNumber: number; now: string; personWasThere: boolean },
) => {
  const facts = new Map(harness.facts.map((fact) => [fact.id, fact]));
  const counts = { ...NO_CHANGES, rejected: update.rejected };
  // A run that nobody took part in has heard no preference.
  const allowed = (kind: BotHarnessFactKind) => (kind === 'preference' && !run.personWasThere ? 'insight' : kind);
  const change = (fact: BotHarnessFact, fields: Partial<BotHarnessFact>) =>
    facts.set(fact.id, { ...fact, ...fields, updatedAt: run.now });
  const isTakenBack = (text: string) => harness.takenBack.some((other) => isSameText(other, text));
  const ownFact = (id: string) => [facts.get(id)].find((fact) => fact && isBots(fact));

  const confirm = (fact: BotHarnessFact | undefined) => {
    if (fact) change(fact, { confirmations: fact.confirmations + 1 });
    counts[fact ? 'confirmed' : 'rejected']++;
  };
  const remove = (fact: BotHarnessFact | undefined) => {
    if (fact) facts.delete(fact.id);
    counts[fact ? 'removed' : 'rejected']++;
    return fact !== undefined;
  };
  const hasRoom = () =>
    facts.size < BOT_HARNESS_MAX_FACTS || remove(lowestValue(harness.facts.flatMap(({ id }) => facts.get(id) ?? [])));

  for (const { kind, text } of update.add) {
    const twin = facts.values().find((fact) => isSameText(fact.text, text));
    if (twin) confirm(twin);
    else if (isTakenBack(text)) counts.rejected++;
    else if (hasRoom()) {
      const fields = { kind: allowed(kind), text, origin: 'bot', sourceRun: run.runNumber } as const;
      const fact = newFact(harness, fields, run.now);
      facts.set(fact.id, fact);
      counts.added++;
    }
  }
  for (const { id, kind, text } of update.update) {
    const fact = ownFact(id);
    if (fact) change(fact, { text: text ?? fact.text, kind: kind ? allowed(kind) : fact.kind });
    counts[fact ? 'updated' : 'rejected']++;
  }
  for (const id of update.confirm) confirm(facts.get(id));
  for (const id of update.remove) remove(ownFact(id));
  return { facts: [...facts.values()], counts };
};
