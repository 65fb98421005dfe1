/** Reads what the CLI prints, and what the model has written in it. */
import type { z } from 'zod';
import { countOf, type JsonObject, listOf, objectOf, parseObject, textOf } from '../../common/jsonFields.ts';
import { EvolutionRuntimeError } from '../error.ts';

const TOKEN_FIELDS = ['input_tokens', 'output_tokens', 'cache_read_input_tokens', 'cache_creation_input_tokens'];

export interface Turn {
  text: string;
  /** Why it gave no answer. It may have cost something all the same. */
  failure: string | null;
  usd: number;
  tokens: number;
  durationMs: number;
}

/** The result line decides, not the exit code: a failed turn can end with 0. null: there is none. */
export const parseClaudeResult = (stdout: string): Turn | null => {
  const result = listOf(stdout.split('\n').map(parseObject)).find(({ type }) => type === 'result');
  if (!result) return null;
  const text = textOf(result.result) ?? '';
  const subtype = textOf(result.subtype) ?? 'success';
  const isFailed = result.is_error === true || subtype !== 'success';
  return {
    text,
    // Being logged out, or refused by the service, is a "success" with `is_error`.
    failure: isFailed ? `claude turn failed: ${subtype === 'success' ? 'error' : subtype} ${text}`.trim() : null,
    usd: countOf(result.total_cost_usd),
    tokens: TOKEN_FIELDS.reduce((sum, field) => sum + countOf(objectOf(result.usage)[field]), 0),
    durationMs: countOf(result.duration_ms),
  };
};

/** From the first brace to the one that closes it. */
const firstObject = (text: string): JsonObject | null => {
  const start = text.indexOf('{');
  let [depth, inString] = [0, false];
  for (let at = start; at >= 0 && at < text.length; at++) {
    const char = text[at];
    if (char === '"') inString = !inString;
    else if (inString) at += char === '\\' ? 1 : 0;
    else if (char === '{') depth++;
    else if (char === '}' && --depth === 0) return parseObject(text.slice(start, at + 1));
  }
  return null;
};

export const extractJsonObject = (reply: string): JsonObject => {
  const [, fenced = ''] = /```(?:json)?([^]*?)```/i.exec(reply) ?? [];
  const object = firstObject(fenced) ?? firstObject(reply);
  if (!object) throw new EvolutionRuntimeError('The model reply carried no parseable JSON object.');
  return object;
};

/** The value, when it fits the schema. Otherwise it fails with the complaint, and in one line what is wrong. */
export const validated = <T>(schema: z.ZodType<T>, value: unknown, complaint: string): T => {
  const { data, error } = schema.safeParse(value);
  if (!error) return data;
  const issues = error.issues.map(({ path, message }) => [path.join('.'), message].filter(Boolean).join(': '));
  throw new EvolutionRuntimeError(`${complaint}: ${issues.join('; ')}`);
};
