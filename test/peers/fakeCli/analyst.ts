/**
 * Claude Code as agent evolution asks it: one question, under a system prompt from a file. It answers by what it is
 * given, so a candidate wins only when its genome has really come here.
 */
import { readFileSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import type { Dialect } from './dialects/dialect.ts';
import { McpServers } from './mcp.ts';
import { flag, log, script, type Step } from './scenario.ts';
import { playTurn } from './turn.ts';

/** The role "analyst" of a scenario. */
export interface Analyst {
  proposal?: object;
  /** What an attempt must say to pass a task that has gone wrong before. */
  cure?: string;
  /** In place of the usual answer. */
  instead?: Partial<Record<'proposal' | 'attempt' | 'judge', Step[]>>;
}

export const playAnalyst = async (name: string, args: readonly string[], dialect: Dialect) => {
  const { proposal = {}, cure = '', instead = {} } = (script.analyst ?? {}) as Analyst;
  const system = readFileSync(flag(args, '--system-prompt-file')!, 'utf8');
  const prompt: string = JSON.parse(await text(process.stdin)).message.content[0].text;
  const [task = '', attempt] = prompt.split('\n\nAttempt:\n');
  const kind = system.includes('BENCHMARK MODE:') ? 'attempt' : attempt === undefined ? 'proposal' : 'judge';
  log({ event: 'question', name: kind, text: prompt });

  const say = {
    proposal: `Here is what I would change.\n\`\`\`json\n${JSON.stringify(proposal)}\n\`\`\``,
    attempt: system,
    judge: JSON.stringify({ pass: !task.includes('What went wrong before:') || attempt?.includes(cure) }),
  }[kind];
  const steps = instead[kind] ?? [{ say }, { usage: [1000, 100] }];
  const { tell } = dialect.stream(args);
  const ask = () => Promise.reject(new Error('Questions need a terminal.'));
  await playTurn(prompt, steps, { tell, ask, servers: new McpServers(name, {}), signal: new AbortController().signal });
};
