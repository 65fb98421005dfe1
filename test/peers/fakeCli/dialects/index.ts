import { claude } from './claude.ts';
import { codex } from './codex.ts';
import { cursorAgent } from './cursorAgent.ts';
import type { Dialect } from './dialect.ts';
import { evuAgent } from './evuAgent.ts';
import { gemini } from './gemini.ts';
import { grok } from './grok.ts';

/** By the name under which each CLI is started. */
export const DIALECTS: Readonly<Record<string, Dialect>> = {
  claude,
  codex,
  gemini,
  grok,
  'cursor-agent': cursorAgent,
  'evu-agent': evuAgent,
};
