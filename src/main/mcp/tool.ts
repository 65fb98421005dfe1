/** How a tool is declared that agents may call. */
import type { z } from 'zod';
import type { BotMcpServerName } from './access.ts';

/** Who calls, as the app itself wrote it on the relay's command line; never taken from the tool's arguments. */
export type ToolCallContext = {
  caller: 'maestro' | 'pilot' | 'halvek' | 'bot';
  missionId: string | null; // a pilot's mission is that of its pane
  paneId: string | null;
  botId: string | null;
  server: BotMcpServerName | null;
  /**
   * Fires when nobody waits for the result any more. Only calls that merely wait, can undo their work, or act where the
   * person is at work may heed it.
   */
  signal?: AbortSignal;
};

export type ToolDefinition<Input extends z.ZodType = z.ZodType> = {
  name: string;
  title: string;
  description: string; // written for the model: what it does, when to use it, what its refusals mean
  input: Input;
  /** Returns a record with `ok` true, or the refusal that `fail` builds; what it throws is an error of the tool. */
  handler(args: z.output<Input>, context: ToolCallContext): unknown;
  /** The mission's agents that may call it; without it the maestro only. */
  callers?: 'both' | 'pilot' | 'halvek' | 'bot';
  halvek?: boolean; // the assistant may call it
  bot?: boolean; // bots may call it, on its server
  server?: BotMcpServerName;
  /** Asked at each listing and each call. */
  available?: (context: ToolCallContext) => boolean;
  destructive?: boolean; // changes or deletes something outside of the call
};

export const defineTool = <Input extends z.ZodType>(definition: ToolDefinition<Input>): ToolDefinition<Input> =>
  definition;

/** A refusal: an ordinary result, whose message tells the model what to do instead. */
export const fail = <Code extends string>(code: Code, message: string): { ok: false; code: Code; message: string } => ({
  ok: false,
  code,
  message,
});
