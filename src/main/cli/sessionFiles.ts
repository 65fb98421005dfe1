import { existsSync, readdirSync, realpathSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Pane } from '@halvek/shared/domain/pane';
import { objectOf, parseObject, textOf } from '../common/jsonFields.ts';
import { claudeHome, codexHome } from './userHomes.ts';

/** A folder as the programs that run in it see it: without links. */
export const realFolder = (path: string): string => {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
};

const LONGEST_PROJECT_NAME = 200;

/** Claude Code cuts a long name, and adds a hash of the whole path. */
const claudeProjectName = (folder: string): string => {
  const name = folder.replace(/[^A-Za-z0-9]/g, '-');
  if (name.length <= LONGEST_PROJECT_NAME) return name;
  // Multiplying by 1 wraps the sum to 32 bits.
  const hash = folder.split('').reduce((sum, unit) => Math.imul(sum * 31 + unit.charCodeAt(0), 1), 0);
  return `${name.slice(0, LONGEST_PROJECT_NAME)}-${Math.abs(hash).toString(36)}`;
};

/** Where Claude Code keeps the transcript of a session that runs in this folder. */
export const claudeSessionFile = (cwd: string, sessionId: string): string =>
  join(claudeHome(), 'projects', claudeProjectName(realFolder(cwd)), `${sessionId}.jsonl`);

export const codexSessionsRoot = (): string => join(codexHome(), 'sessions');

/** The file in which Codex records a session: it lies in folders for year, month and day. */
export const findCodexRollout = (sessionId: string, root = codexSessionsRoot(), depth = 3): string | null => {
  if (!sessionId) return null;
  let entries;
  try {
    entries = readdirSync(root, { withFileTypes: true });
  } catch {
    return null; // Codex has never run here, or the folder is not ours to read
  }
  for (const entry of entries) {
    const path = join(root, entry.name);
    if (entry.isDirectory()) {
      const found = depth > 0 && findCodexRollout(sessionId, path, depth - 1);
      if (found) return found;
    } else if (entry.name.startsWith('rollout-') && entry.name.endsWith(`-${sessionId}.jsonl`)) {
      return path;
    }
  }
  return null;
};

/**
 * Whether the pane's program will go on with its last session. It then reads that session's usage again from the start,
 * so nothing may be added to it.
 */
export const paneUsageResumes = ({ adapter, cwd, sessionId }: Pane): boolean => {
  if (!sessionId) return false;
  if (adapter === 'codex') return findCodexRollout(sessionId) !== null;
  return adapter === 'claude' && existsSync(claudeSessionFile(cwd, sessionId));
};

/**
 * The model that a pane's program is told when it resumes its session: the person may have chosen another there than the
 * pane began with. Claude Code goes on with it by itself, but for a session without an answer.
 */
export const modelToResume = async ({ adapter, model, sessionId, metrics }: Pane): Promise<string | undefined> => {
  if (adapter !== 'codex') return metrics.contextTokens > 0 ? undefined : model;
  const rollout = await readFile(findCodexRollout(sessionId ?? '') ?? '').catch(() => Buffer.alloc(0));
  const at = rollout.lastIndexOf('"thread_settings_applied"');
  const line = rollout.toString('utf8', rollout.lastIndexOf('\n', at) + 1, rollout.indexOf('\n', at));
  return textOf(objectOf(objectOf(parseObject(line)?.['payload'])['thread_settings'])['model']) || model;
};
