/** Asks the CLIs that can tell which models the user's account has. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import {
  LEGACY_MODEL_OPTIONS,
  MODEL_OPTIONS,
  type ModelOption,
  type ModelTier,
} from '@halvek/shared/domain/modelCatalog';
import { z } from 'zod';
import { run } from '../common/run.ts';

const DISCOVERY_TIMEOUT_MS = 15_000;

type Parser = (text: string) => ModelOption[];
type ModelLists = Partial<Record<AdapterId, ModelOption[]>>;
/** Answers what the command prints; rejects when it fails. */
type RunCli = (bin: string, args: readonly string[], timeoutMs: number) => Promise<string>;

export const runCli: RunCli = async (bin, args, timeoutMs) => {
  const { ok, ended, code, stdout, error } = await run(bin, args, {
    timeoutMs,
    env: { ...process.env, NO_COLOR: '1' },
  });
  if (!ok) throw error ?? new Error(`${bin} ${args.join(' ')} ended with ${ended} ${code}`);
  return stdout;
};

/** Never fails: a CLI that does not answer keeps the models that we know of it. */
export const discoverModels = async (clis: readonly CliInfo[], ask: RunCli = runCli): Promise<ModelLists> => {
  const found: ModelLists = {};
  await Promise.all(
    PROBES.map(async ({ adapter, bin, args, parse }) => {
      const cli = clis.find((candidate) => candidate.adapter === adapter && isCliUsable(candidate));
      if (!cli) return;
      const models = await ask(cli.path ?? bin, args, DISCOVERY_TIMEOUT_MS).then(parse, () => []);
      if (models.length) found[adapter] = models;
    }),
  );
  if (found.cursor) {
    // Cursor also offers the models of other vendors. An id stands for one adapter only, and theirs came first.
    const others = [...MODEL_OPTIONS, ...LEGACY_MODEL_OPTIONS, ...(found.codex ?? []), ...(found.grok ?? [])];
    const taken = new Set(others.filter(({ adapter }) => adapter !== 'cursor').map(({ id }) => id));
    found.cursor = found.cursor.filter(({ id }) => !taken.has(id));
    if (!found.cursor.length) delete found.cursor;
  }
  return found;
};

const TIERS: Readonly<Record<ModelTier, Pick<ModelOption, 'cost' | 'bestFor'>>> = {
  frontier: { cost: 'high', bestFor: 'hardest reasoning: architecture, tricky bugs, multi-file design' },
  standard: { cost: 'medium', bestFor: 'everyday implementation, UI work, tests' },
  fast: { cost: 'low', bestFor: 'small mechanical edits, docs, boilerplate' },
};

export const inferTier = (id: string, description = ''): ModelTier => {
  const text = `${id} ${description}`.toLowerCase();
  if (/\b(?:fast|affordable|efficient|cheap|lite|mini|nano|haiku|flash|luna)\b/.test(text)) return 'fast';
  if (/\b(?:frontier|most capable|most demanding|hardest|opus|fable|astra|pro)\b/.test(text)) return 'frontier';
  return 'standard';
};

interface Listed {
  id: string;
  label: string;
  description?: string;
  contextWindow?: number | null;
}

/** What we know of a model is better than what its CLI says in passing. */
const row = (adapter: AdapterId, { id, label, description = '', contextWindow }: Listed): ModelOption => {
  const known = [...MODEL_OPTIONS, ...LEGACY_MODEL_OPTIONS].find((model) => model.id === id);
  const size = contextWindow && contextWindow > 0 ? { contextWindow } : {};
  if (known) return { ...known, adapter, ...size };
  const tier = inferTier(id, description);
  const { cost, bestFor } = TIERS[tier];
  return {
    id,
    label: label || id,
    adapter,
    tier,
    cost,
    bestFor: description.trim() || bestFor,
    discovered: true,
    ...size,
  };
};

const CodexModel = z.object({
  slug: z.string(),
  visibility: z.literal('list').optional(),
  priority: z.number().default(999).catch(999),
  display_name: z.string().optional().catch(undefined),
  description: z.string().optional().catch(undefined),
  context_window: z.number().optional().catch(undefined),
});

export const parseCodexModels: Parser = (text) => {
  let listing: unknown;
  try {
    listing = JSON.parse(firstJsonObject(text));
  } catch {
    return [];
  }
  const { models = [] } = z.object({ models: z.array(z.unknown()) }).safeParse(listing).data ?? {};
  return models
    .flatMap((model) => CodexModel.safeParse(model).data ?? [])
    .toSorted((a, b) => a.priority - b.priority)
    .map(({ slug, display_name: name, description, context_window: contextWindow }) => {
      const label = (name ?? slug).replace(/^(GPT-\d+(?:\.\d+)*)-/, '$1 ');
      return row('codex', { id: slug, label, description, contextWindow });
    });
};

/** The CLI may print other lines before and after the object. Empty when there is none. */
const firstJsonObject = (text: string): string => {
  const object = text.slice(Math.max(0, text.indexOf('{')));
  let depth = 0;
  for (const { 0: token, index } of object.matchAll(/"(?:\\[^]|[^"\\])*"|[{}]/g)) {
    if (token === '{') depth++;
    else if (token === '}' && --depth === 0) return object.slice(0, index + 1);
  }
  return '';
};

// eslint-disable-next-line no-control-regex
const withoutColours = (text: string) => text.replace(/\u001b\[[\d;?]*[a-z]/gi, '');

/** Each id once, at its first place. */
const uniqueRows = (adapter: AdapterId, models: readonly Listed[]) => {
  const seen = new Set<string>();
  return models.filter(({ id }) => !seen.has(id) && seen.add(id)).map((model) => row(adapter, model));
};

export const parseGrokModels: Parser = (text) => {
  const plain = withoutColours(text);
  const list = /available models:.*\n([^]*)/i.exec(plain)?.[1];
  if (!list || /not authenticated/i.test(plain)) return [];
  const ids = [...list.matchAll(/^[ \t]*[*-][ \t]+([a-z\d][\w.:/-]*)/gim)].map((match) => match[1]!);
  return uniqueRows(
    'grok',
    ids.map((id) => ({ id, label: id.split('-').map(capitalise).join(' ') })),
  );
};

const capitalise = (word: string) => word.charAt(0).toUpperCase() + word.slice(1);

export const parseCursorModels: Parser = (text) => {
  const plain = withoutColours(text);
  if (/authentication required|no models available/i.test(plain) || !/available models/i.test(plain)) return [];
  const lines = [
    ...plain.matchAll(/^[ \t]*([a-z\d][\w.:[\]=,/-]*)[ \t]+-[ \t]+(.+?)[ \t]*(?:\([^()]*\))?[ \t\r]*$/gim),
  ];
  return uniqueRows(
    'cursor',
    lines.flatMap(([, id = '', name = '']) =>
      /^tip\b/i.test(id) ? [] : [{ id, label: id === 'auto' ? 'Cursor Auto' : name.trim() }],
    ),
  );
};

const PROBES: readonly { adapter: 'codex' | 'grok' | 'cursor'; bin: string; args: string[]; parse: Parser }[] = [
  { adapter: 'codex', bin: 'codex', args: ['debug', 'models'], parse: parseCodexModels },
  { adapter: 'grok', bin: 'grok', args: ['models'], parse: parseGrokModels },
  { adapter: 'cursor', bin: 'cursor-agent', args: ['--list-models'], parse: parseCursorModels },
];
