import { z } from 'zod';

/** The program behind a pane, agent, model or usage row. "evu" is our own agent CLI. */
export const AdapterId = z.enum(['claude', 'codex', 'gemini', 'grok', 'cursor', 'shell', 'browser', 'evu']);
export type AdapterId = z.infer<typeof AdapterId>;

/** The agent CLIs of other vendors, each with a login of its own, in the order of every list. */
export const VendorAdapterId = AdapterId.extract(['claude', 'codex', 'gemini', 'grok', 'cursor']);
export type VendorAdapterId = z.infer<typeof VendorAdapterId>;

/** The reasoning effort given to an agent CLI. */
export const Effort = z.enum(['low', 'medium', 'high']);
export type Effort = z.infer<typeof Effort>;

/** What became of a change of a live pane's effort. */
export const EffortApplyCase = z.enum([
  'live', // the running session took it
  'deferred', // when the current turn ends
  'nextPane', // when the program starts again
  'unsupported',
]);
export type EffortApplyCase = z.infer<typeof EffortApplyCase>;
