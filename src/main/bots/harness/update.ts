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
const told = z.boolean().optional();
const Addition = z.object({ kind: BotHarnessFactKind, text: FactText, told });
const Rewrite = z
  .object({ id: z.string(), kind: BotHarnessFactKind.optional(), text: FactText.optional(), told })
  .refine(({ kind, text }) => kind !== undefined || text !== undefined);
const Removal = z.union([z.string().transform((id) => ({ id, told: false })), z.object({ id: z.string(), told })]);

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
    remove: list('remove', Removal),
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
  fields: Pick<BotHarnessFact, 'kind' | 'text' | 'origin' | 'sourceRun' | 'writtenAt'>,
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
  run: { runNumber: number; begunAt: string; now: string; personWasThere: boolean },
) => {
  const facts = new Map(harness.facts.map((fact) => [fact.id, fact]));
  const counts = { ...NO_CHANGES, rejected: update.rejected };
  // A run that nobody took part in has heard no preference.
  const allowed = (kind: BotHarnessFactKind) => (kind === 'preference' && !run.personWasThere ? 'insight' : kind);
  const change = (fact: BotHarnessFact, fields: Partial<BotHarnessFact>) =>
    facts.set(fact.id, { ...fact, ...fields, updatedAt: run.now });
  let { takenBack } = harness;
  const isTakenBack = (text: string) => takenBack.some((other) => isSameText(other, text));
  /** What they have written since the run began, the bot does not know yet. */
  const isKnown = ({ createdAt, writtenAt = createdAt }: BotHarnessFact) => writtenAt <= run.begunAt;
  /** `isTheirWish`: the person, who is there, has asked for the change. */
  const changeable = (id: string, isTheirWish: boolean) =>
    [facts.get(id)].find((fact) => fact && (isBots(fact) || (isTheirWish && !fact.pinned && isKnown(fact))));
  /** Who wrote the text: the bot says so of what the person has told it. */
  const author = (isTold: boolean | undefined) =>
    isTold && run.personWasThere ? ({ origin: 'user', writtenAt: run.now } as const) : ({ origin: 'bot' } as const);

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

  for (const { kind, text, told: isTold } of update.add) {
    const by = author(isTold);
    const twin = facts.values().find((fact) => isSameText(fact.text, text));
    if (twin) confirm(by.origin === 'user' ? { ...twin, ...by } : twin);
    else if (by.origin === 'bot' && isTakenBack(text)) counts.rejected++;
    else if (hasRoom()) {
      const fact = newFact(harness, { kind: allowed(kind), text, sourceRun: run.runNumber, ...by }, run.now);
      facts.set(fact.id, fact);
      counts.added++;
    }
  }
  for (const { id, kind, text, told: isTold } of update.update) {
    const by = author(isTold);
    const isTheirs = by.origin === 'user';
    const fact = isTheirs || !isTakenBack(text ?? '') ? changeable(id, isTheirs) : undefined;
    if (fact) {
      if (isTheirs && text && !isSameText(text, fact.text)) takenBack = takeBack(takenBack, fact.text);
      change(fact, { text: text ?? fact.text, kind: kind ? allowed(kind) : fact.kind, ...by });
    }
    counts[fact ? 'updated' : 'rejected']++;
  }
  for (const id of update.confirm) confirm(facts.get(id));
  for (const { id, told: isTold } of update.remove) {
    const isTheirs = author(isTold).origin === 'user';
    const fact = changeable(id, isTheirs);
    if (remove(fact) && isTheirs) takenBack = takeBack(takenBack, fact!.text);
  }
  return { facts: [...facts.values()], takenBack, counts };
};
