/** How tools read panes and the programs behind them. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import { isPersonsOwn, type Pane } from '@halvek/shared/domain/pane';
import { z } from 'zod';
import type { PendingPrompt } from '../../panes/contract.ts';

/** How long a working executor may be silent before it counts as stalled. */
export const STALL_SILENCE_MS = 5 * 60_000;
/** How often the waiting tools look at the panes. */
export const PANE_POLL_MS = 600;

export const usableAdapters = (clis: readonly CliInfo[]): AdapterId[] =>
  clis.filter((cli) => cli.adapter !== 'shell' && isCliUsable(cli)).map(({ adapter }) => adapter);

/** What a maestro reads beside a pane of the person's own. */
export const ownerOf = (pane: Pick<Pane, 'missionId' | 'byPerson'>) => isPersonsOwn(pane) && { owner: 'user' as const };

/** With every tool that does something to a pane. */
export const UserAsked = z
  .string()
  .optional()
  .describe('Only for a pane whose owner is the user: the sentence of theirs that asks you for this, copied whole');

/** A pane's question as the maestro may see it: nothing of a password prompt, which only the person answers. */
export const describePending = ({ kind, question, choices }: PendingPrompt): { question: string; choices: string[] } =>
  kind === 'password'
    ? {
        question:
          'password prompt (sudo/ssh) — waiting for the user to type the password in the UI; do NOT answer, just wait with pane_wait',
        choices: [],
      }
    : { question, choices: [...choices] };
