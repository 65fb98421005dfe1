/** The file from which bots are played without a CLI. */
import { readFile } from 'node:fs/promises';
import { BotDelegationRequest, BotDelegationResult } from '@halvek/shared/domain/bot/delegation';
import { count } from '@halvek/shared/schema';
import { z } from 'zod';
import { misconfigured } from '../runtime/toolSurface.ts';

const kind = <Kind extends string>(name: Kind) => ({ kind: z.literal(name) });
const toolCall = { tool: z.string(), args: z.record(z.string(), z.unknown()).default({}) };

const STEPS = [
  z.object({ ...kind('delta'), text: z.string() }),
  z.object({ ...kind('tool'), name: z.string(), summary: z.string().default('') }),
  z.object({
    ...kind('usage'),
    inputTokens: count().default(0),
    outputTokens: count().default(0),
    usd: z.number().min(0).default(0),
    credits: z.number().min(0).optional(),
  }),
  BotDelegationRequest.extend({ ...kind('delegate'), toBotId: z.string() }), // an id or a name
  BotDelegationResult.pick({ summary: true, data: true, sources: true, caveats: true }).extend(kind('complete')),
  z.object({ ...kind('web'), ...toolCall, save: z.string().optional() }),
  z.object({ ...kind('desktop'), ...toolCall }),
  z.object({ ...kind('wait'), ms: z.number() }),
  z.object({
    ...kind('error'),
    code: z.string().default('bots/runtime-unavailable'),
    message: z.string().default('The scripted bot failed.'),
    retryAfterSec: z.number().nullable().default(null),
  }),
  z.object({ ...kind('exit'), code: z.number().default(-1) }),
  z.object(kind('hang')),
] as const;

/** A kind that is not known hangs. */
const Step = z
  .looseObject({ kind: z.string() })
  .transform((step): unknown => (STEPS.some(({ shape }) => shape.kind.value === step.kind) ? step : { kind: 'hang' }))
  .pipe(z.discriminatedUnion('kind', STEPS));
export type Step = z.infer<typeof Step>;

const ScriptedTurn = z.object({
  when: z.string().optional(), // a pattern for the turn's text
  repeat: z.boolean().optional(),
  steps: z.array(Step).default([]),
  text: z.string().optional(), // stored in place of what was streamed
});
export type ScriptedTurn = z.infer<typeof ScriptedTurn>;

const BotScript = z.object({
  bots: z.record(z.string(), z.array(ScriptedTurn)), // by a bot's id or name
  fallback: ScriptedTurn.optional(),
});
export type BotScript = z.infer<typeof BotScript>;

export const loadFakeBotScript = async (path: string): Promise<BotScript> => {
  const { data, error } = BotScript.safeParse(JSON.parse(await readFile(path, 'utf8')));
  if (data) return data;
  throw misconfigured(`EVU_BOTS_SCRIPT: ${path} is not a bot script ({ bots: { … } }).\n${z.prettifyError(error)}`);
};

/** The pause before each step, so that a person can watch. */
export const scriptPaceMs = (env: NodeJS.ProcessEnv): number => {
  const pace = Number(env.EVU_BOTS_SCRIPT_PACE_MS);
  return Number.isFinite(pace) && pace > 0 ? Math.min(pace, 5000) : 0;
};
