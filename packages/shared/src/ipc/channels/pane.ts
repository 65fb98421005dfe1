import { z } from 'zod';
import { Effort, EffortApplyCase } from '../../domain/adapter.ts';
import { Pane } from '../../domain/pane.ts';
import { count } from '../../schema.ts';
import { channel } from '../channel.ts';
import { PaneCreateInput, PaneIdInput, PaneSecretInput, PaneSendInput, PaneWriteInput } from '../records.ts';

/** `why` it was not: told to the person, where they can do something about it. */
const Accepted = z.object({ accepted: z.boolean(), why: z.string().optional() });
const Ok = z.object({ ok: z.boolean() });

export const paneChannels = {
  'pane:create': channel(PaneCreateInput, Pane),
  'pane:close': channel(PaneIdInput, z.object({ closed: z.boolean() })),
  'pane:send': channel(PaneSendInput, Accepted),
  'pane:sendSecret': channel(PaneSecretInput, Accepted),
  'pane:write': channel(PaneWriteInput, Ok),
  // Whether the person has begun a message in the line below it: no agent may close it then.
  'pane:drafting': channel(z.object({ paneId: z.string(), isDrafting: z.boolean() }), Ok),
  'pane:interrupt': channel(PaneIdInput, Ok),
  'pane:setEffort': channel(
    z.object({ paneId: z.string(), effort: Effort }),
    z.object({ ok: z.boolean(), case: EffortApplyCase }),
  ),
  // What its program asks; null when nothing waits for an answer, and for a password.
  'pane:question': channel(
    PaneIdInput,
    z.object({
      question: z.string().nullable(),
      choices: z.array(z.string()),
      firstNumber: z.int().default(1), // of the choices, as its screen counts them
      takesAnswer: z.boolean().default(false), // until then, it hears no message
    }),
  ),
  // Answers this question, and no other that may have taken its place.
  'pane:answer': channel(z.object({ paneId: z.string(), question: z.string(), text: z.string() }), Accepted),
  // `end` counts all that the pane has printed, so that the UI can drop live output that `data` holds already.
  'pane:scrollback': channel(PaneIdInput, z.object({ data: z.string(), end: count().default(0) })),
  'pane:resize': channel(z.object({ paneId: z.string(), cols: z.int().positive(), rows: z.int().positive() }), Ok),
};
