/** "{{alias.field}}" in the arguments of a scripted web step stands for what an earlier step has returned. */
import { isObject, type JsonObject, shownOf } from '../../common/jsonFields.ts';
import { misconfigured } from '../runtime/toolSurface.ts';

/** By tool name, and by the name that a step has saved it under. */
export type Captured = Map<string, { tool: string; result: JsonObject }>;

const PLACEHOLDER = /\{\{\s*([a-z_][\w-]*)\s*\.\s*([a-z_][\w-]*)\s*\}\}/gi;
const LOOKS_LIKE_ONE = /\{\{|\}\}|\$\{|^\s*\$[a-z_][\w.]*\s*$/i;

export const refusedCode = ({ ok, code }: JsonObject, otherwise: string): string | null =>
  ok === false ? shownOf(code, otherwise) : null;

/** Fails, with what to write instead, rather than let a tool see a placeholder. */
export const resolveWebArgs = (botName: string, tool: string, args: unknown, captured: Captured): unknown => {
  const refuse = (place: string, text: string, why: string) =>
    misconfigured(
      `The script makes ${botName} call ${tool} with ${place} = ${JSON.stringify(text)}, ${why} Nothing was called.`,
    );

  const lookup = (place: string, placeholder: string, alias: string, field: string) => {
    const entry = captured.get(alias);
    if (!entry) {
      const known =
        captured.size > 0
          ? `Saved so far for ${botName}: ${[...captured.keys()].join(', ')}.`
          : `No web step has run yet for ${botName} — and one bot never reads another bot's ids, so a peer needs its own web_login_request.`;
      const why = `but no earlier web step BY THIS BOT has been saved under "${alias}". ${known} Add "save": "${alias}" to the step whose result you mean.`;
      throw refuse(place, placeholder, why);
    }
    const step = `but the ${entry.tool} step saved under "${alias}"`;
    const code = refusedCode(entry.result, 'web/unavailable');
    if (code) throw refuse(place, placeholder, `${step} was REFUSED (${code}), so it produced no "${field}".`);
    const value = entry.result[field];
    if (value !== undefined && value !== null) return value;
    const keys = Object.keys(entry.result).filter((key) => key !== 'ok');
    throw refuse(place, placeholder, `${step} returned no "${field}". It returned: ${keys.join(', ') || '(nothing)'}.`);
  };

  const resolveString = (text: string, place: string): unknown => {
    if (LOOKS_LIKE_ONE.test(text.replace(PLACEHOLDER, ''))) {
      const why =
        'which looks like an unresolved placeholder. The only syntax is "{{alias.field}}", where the alias is an earlier web step\'s `save` (or its tool name) and the field is a key of what that call returned.';
      throw refuse(place, text, why);
    }
    const [first] = text.matchAll(PLACEHOLDER);
    if (first?.[0] === text) return lookup(place, text, first[1]!, first[2]!); // keeps its type
    return text.replace(PLACEHOLDER, (whole, alias: string, field: string) => {
      const value = lookup(place, whole, alias, field);
      return typeof value === 'string' ? value : JSON.stringify(value);
    });
  };

  const resolve = (value: unknown, place: string): unknown => {
    if (typeof value === 'string') return resolveString(value, place);
    if (Array.isArray(value)) return value.map((item, index) => resolve(item, `${place}[${index}]`));
    if (!isObject(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, resolve(item, `${place}.${key}`)]));
  };
  return resolve(args, 'args');
};
