/**
 * The files that a pane has committed: not every agent tells what it writes. Git has one author for all panes, so a commit
 * is that of the pane whose command has its message. Where none is known, it counts as that of whoever reports next from its
 * folder, but for the files that another pane is known to have written since their last commit.
 */
import { resolve } from 'node:path';
import type { ContextTouchedFile } from '@halvek/shared/domain/contextEngine/knowledge';
import { entriesOf, type Git, MAX_TOUCHED_FILES } from '../graph/gitPaths.ts';
import type { FileVersions } from './versions.ts';

/** Of what was done last in a folder, so much is looked at. */
const MOST_STEPS = 200;

const COMMITTING = /\bgit\b.*?\bcommit\b(.*)/s;

/** Quotes and escapes stand in a command, and not in git's record. */
const wordsOf = (text: string) => ` ${text.replace(/[^\p{L}\p{N}]+/gu, ' ').trim()} `;

interface Commit {
  commit: string;
  subject: string;
  madeBy: number;
}

/** Git lists for each worktree what was done there: so what came by a merge or a rebase is no pane's commit. */
const commitsIn = async (cwd: string, since: number, git: Git): Promise<Commit[]> => {
  const steps = await git(['log', '-g', `-${MOST_STEPS}`, '--date=unix', '--format=%H %gd %gs'], cwd);
  return [...(steps ?? '').matchAll(/^(\w+) \S+@\{(\d+)\} commit(?! \(merge\))[^:]*: (.*)/gm)].flatMap(
    ([, commit, seconds, subject]) =>
      Number(seconds) >= Math.floor(since / 1000)
        ? [{ commit: commit!, subject: subject!, madeBy: Number(seconds) * 1000 + 999 }]
        : [],
  );
};

export const createCommits = (git: Git, versions: Pick<FileVersions, 'isOfOthers'>) => {
  /** When each pane got its first card. */
  const begunAt = new Map<string, number>();
  const counted = new Set<string>();
  /** By file, when it was last committed: that had all that was written before. */
  const committedBy = new Map<string, number>();
  /** What each pane has committed and no card has got yet. */
  const waiting = new Map<string, Set<string>>();
  /** Panes whose last report told the end of their work: later commits are not theirs. */
  const finished = new Set<string>();
  /** The last ones of all panes. */
  const commands: { paneId: string; words: string; at: number }[] = [];

  const committerOf = ({ subject, madeBy }: Commit): string | undefined => {
    const fitting = commands.filter(({ paneId, words }) => begunAt.has(paneId) && words.includes(wordsOf(subject)));
    return (fitting.findLast(({ at }) => at <= madeBy) ?? fitting[0])?.paneId;
  };

  const look = async (paneId: string, cwd: string) => {
    const since = begunAt.get(paneId);
    const made = since === undefined ? [] : await commitsIn(cwd, since, git);
    const added = made.filter(({ commit }) => !counted.has(commit));
    if (added.length === 0) return;
    for (const { commit } of added) counted.add(commit);
    const committers = Map.groupBy(added, (commit) => committerOf(commit) ?? paneId);
    const committed: string[] = [];
    for (const [owner, own] of committers) {
      const commits = own.map(({ commit }) => commit);
      const changed = await git(['log', '--no-walk', '--name-only', '--relative', '-z', '--format=', ...commits], cwd);
      const files = waiting.get(owner) ?? new Set();
      waiting.set(owner, files);
      for (const path of entriesOf(changed).slice(0, MAX_TOUCHED_FILES)) {
        const file = resolve(cwd, path);
        if (!versions.isOfOthers(owner, cwd, path, committedBy.get(file))) files.add(file);
        committed.push(file);
      }
    }
    for (const file of committed) committedBy.set(file, added[0]!.madeBy); // the newest comes first
  };
  const take = (paneId: string): ContextTouchedFile[] => {
    const files = [...(waiting.get(paneId) ?? [])];
    waiting.delete(paneId);
    return files.map((path) => ({ path, mode: 'write' }));
  };

  return {
    noteCommand(paneId: string, command: string, at: number): void {
      const [, text] = COMMITTING.exec(command) ?? [];
      if (text === undefined) return;
      commands.push({ paneId, words: wordsOf(text), at });
      if (commands.length > MOST_STEPS) commands.shift();
    },

    /** The pane has got another card. */
    noteCard(paneId: string, at: number): void {
      if (!begunAt.has(paneId)) begunAt.set(paneId, at);
      finished.delete(paneId);
    },

    /** What belongs to the card of a report. Without a card, the files wait for the next one. */
    async atReport(paneId: string, cwd: string, { cardId, isFinal }: { cardId: string | null; isFinal: boolean }) {
      await look(paneId, cwd);
      if (isFinal) finished.add(paneId);
      else finished.delete(paneId);
      return cardId ? take(paneId) : [];
    },

    async atClose(paneId: string, cwd: string) {
      if (!finished.delete(paneId)) await look(paneId, cwd);
      begunAt.delete(paneId);
      return take(paneId);
    },
  };
};
