/** Gemini CLI gets the user's settings and ours in one file. What the person sets there goes back, and no more. */
import { isDeepStrictEqual } from 'node:util';
import { applyEdits, type JSONPath, modify } from 'jsonc-parser';
import { changeFile } from '../../common/changeFile.ts';
import { isObject, type JsonObject, objectOf, parseObject } from '../../common/jsonFields.ts';
import { parseGeminiJson } from '../geminiConfig.ts';
import { readRegularFile } from './files.ts';

type Change = [path: JSONPath, value: unknown];

const isTable = (value: unknown): value is JsonObject => isObject(value) && !Array.isArray(value);

const changesIn = (before: JsonObject, after: JsonObject): Change[] =>
  [...new Set([...Object.keys(before), ...Object.keys(after)])].flatMap((name): Change[] => {
    const [old = {}, now] = [before[name], after[name]];
    if (isDeepStrictEqual(old, now)) return [];
    if (!isTable(old) || !isTable(now)) return [[[name], now]];
    return changesIn(old, now).map(([path, value]) => [[name, ...path], value]);
  });

const FORMAT = { formattingOptions: { insertSpaces: true, tabSize: 2 } };

/** The user's file keeps its comments, and what else has changed in it meanwhile. */
export const bringSettingsBack = async (first: string, last: string, real: string): Promise<void> => {
  const [before, after] = (await Promise.all([first, last].map(readRegularFile))).map(parseObject);
  if (!before || !after) return;
  const servers = objectOf(before['mcpServers']); // ours are among them
  const changes = changesIn(before, after).filter(([[table, name]]) => table !== 'mcpServers' || !(name! in servers));
  const apply = (text: string) => {
    if (!parseGeminiJson(text)) return text; // damaged: only the person can mend it
    return changes.reduce((told, [path, value]) => applyEdits(told, modify(told, path, value, FORMAT)), text);
  };
  if (changes.length > 0) await changeFile(real, apply, '{}\n');
};
