import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { someOf } from './inTheWay.ts';
import { InTheWay, MergeRefusal } from './mergeBranch.ts';
import { MergeConflict } from './plan.ts';

interface Merge {
  from: string;
  target: string;
  /** The user's project. */
  root: string;
  /** Where the branch is checked out. */
  folder: string;
  /** Where the project keeps its hooks. */
  hooks: string;
}

/** For the maestro: what has become of the merge, and what to do. */
export const explainFailure = (error: Error, { from, target, root, folder, hooks }: Merge): string => {
  if (error instanceof MergeRefusal) return error.message;
  if (error instanceof MergeConflict) {
    // Git says to add it as it is. The other mission's commits may be nowhere but in the user's checkout, where the user may
    // have others checked out.
    const inSubmodule = error.message.includes('CONFLICT (submodule)')
      ? ' In a submodule, "git add" alone drops the work of one side: in there, the executor first runs "git fetch" with the ' +
        `path of the same submodule in ${root} and the commit that "git rev-parse ${target}:PATH" names for it in ${folder}, ` +
        'then "git merge FETCH_HEAD".'
      : '';
    return (
      `${error.message.trim()}\nNothing was changed in ${root}, so there is nothing to resolve there. Have the executor ` +
      `merge "${target}" into "${from}" in ${folder}, resolve the conflicts there and commit, then try again.${inSubmodule}`
    );
  }
  if (error instanceof InTheWay) {
    return (
      'Nothing was merged. The branch has files where the user has some that git does not have, and the merge would replace ' +
      `those: ${someOf(error.paths)}. Have the executor take them out of the branch in ${folder} (git rm -r --cached, then commit) and ` +
      'try again. Only if the project needs them, ask the user with ask_user to put their own elsewhere first.'
    );
  }
  // Git names a way to complete the merge, and no more when a hook refuses it without a word.
  const said = error.message.replace(/^Not committing merge;.*\n?/m, '').trim() || 'A hook has refused the merge.';
  const wantsOtherMessage = error.message.includes('Not committing merge;') && existsSync(join(hooks, 'commit-msg'));
  const advice = wantsOtherMessage
    ? `If that was the project's commit-msg hook, it does not accept the message "Merge branch '${from}'". Then ask the user ` +
      `with ask_user to merge in ${root} themselves, with "${target}" checked out and a message that it accepts: ` +
      `git merge --no-ff -m "MESSAGE" ${from}`
    : byHand(said, { from, target, root });
  return [`${said}\nNothing was merged, and nothing is left to complete in ${root}.`, advice]
    .filter(Boolean)
    .join('\n');
};

/** What the user can do in their terminal, and we can't. */
const byHand = (said: string, { from, target, root }: Pick<Merge, 'from' | 'target' | 'root'>): string | undefined => {
  const command = `git merge --no-ff ${from}`;
  if (/failed to write commit object/.test(said) && /\b(?:sign|passphrase)/i.test(said)) {
    return (
      "The user's git signs each commit, and could not sign this one. Leave their settings as they are, and ask them with " +
      `ask_user to merge in ${root} themselves, with "${target}" checked out: ${command}`
    );
  }
  const elsewhere = / is already (?:checked out|used by worktree) at '(.+)'/.exec(said)?.[1];
  return (
    elsewhere &&
    `Only there can "${target}" take it: ask the user with ask_user to run this in ${elsewhere}: ${command}`
  );
};
