import { z } from 'zod';
import { AdapterId } from './adapter.ts';

/** One agent CLI, or the plain shell, as it was found on this machine. */
export const CliInfo = z.object({
  adapter: AdapterId,
  installed: z.boolean(),
  version: z.string().nullable(),
  loggedIn: z.boolean().nullable(), // null for the shell and for a CLI that is not installed
  needsSetup: z.boolean(), // not signed in, or its first-run wizard would catch a pane's prompts
  setupHint: z.string().nullable(), // tells the user what to do
  path: z.string().nullable(),
  accountLabel: z.string().nullable(),
});
export type CliInfo = z.infer<typeof CliInfo>;

export const isCliUsable = (cli: Pick<CliInfo, 'installed' | 'needsSetup'>): boolean =>
  cli.installed && !cli.needsSetup;
