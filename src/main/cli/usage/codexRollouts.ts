/** Codex notes the quotas in the files of its sessions, its "rollouts", after each answer of a model. */
import { open, readdir, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { isObject, type JsonObject, objectOf, parseObject } from '../../common/jsonFields.ts';
import { parseDate } from './reading.ts';

const ROLLOUT_TAIL_BYTES = 512 * 1024;
const ROLLOUT_CANDIDATES = 5;
/** The folders of year, month and day. */
const MAX_DEPTH = 3;

export const findLatestCodexRateLimits = async (
  root: string,
): Promise<{ rateLimits: JsonObject; at: number } | null> => {
  for (const { path, modifiedAt } of await newestRolloutFiles(root)) {
    const found = latestRateLimitsInRolloutText(await readTail(path));
    if (found) return { rateLimits: found.rateLimits, at: found.at ?? modifiedAt };
  }
  return null;
};

const newestRolloutFiles = async (root: string) => {
  const entries = await readdir(root, { recursive: true, withFileTypes: true }).catch(() => []);
  const files = await Promise.all(
    entries
      .filter((entry) => !entry.isDirectory() && /^rollout-.*\.jsonl$/.test(entry.name))
      .map((entry) => join(entry.parentPath, entry.name))
      .filter((path) => relative(root, path).split(sep).length <= MAX_DEPTH + 1)
      .map(async (path) => {
        const modifiedAt = await stat(path).then(
          ({ mtimeMs }) => Math.floor(mtimeMs),
          () => null,
        );
        return modifiedAt === null ? [] : { path, modifiedAt };
      }),
  );
  return files
    .flat()
    .toSorted((a, b) => b.modifiedAt - a.modifiedAt)
    .slice(0, ROLLOUT_CANDIDATES);
};

const readTail = async (path: string): Promise<string> => {
  const file = await open(path).catch(() => null);
  if (!file) return '';
  try {
    const { size } = await file.stat();
    const length = Math.min(size, ROLLOUT_TAIL_BYTES);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
    return buffer.toString('utf8', 0, bytesRead);
  } catch {
    return '';
  } finally {
    await file.close();
  }
};

export const latestRateLimitsInRolloutText = (text: string): { rateLimits: JsonObject; at: number | null } | null => {
  for (const line of text.split('\n').reverse()) {
    if (!line.includes('"rate_limits"')) continue; // spares parsing most of half a megabyte
    const event = parseObject(line);
    if (!event) continue; // cut at the start of the tail
    const { type, rate_limits: rateLimits } = objectOf(event['payload']);
    if (event['type'] !== 'event_msg' || type !== 'token_count' || !isObject(rateLimits)) continue;
    if (rateLimits['primary'] || rateLimits['secondary']) return { rateLimits, at: parseDate(event['timestamp']) };
  }
  return null;
};
