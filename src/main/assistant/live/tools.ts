/** How the live model is set up, and the two things that it can do. */
import {
  type HalvekAskInput,
  type HalvekAskResult,
  type HalvekContext,
  MAX_HALVEK_COMMANDS,
} from '@halvek/shared/ipc/halvek';
import { cutText } from '@halvek/shared/values';
import { type JsonObject, objectOf, textOf } from '../../common/jsonFields.ts';
import { badArgs, type HalvekExecuteResult } from '../agent/commands.ts';
import type { Proposer } from '../agent/consent.ts';
import { buildRealtimeInstructions } from '../prompts.ts';
import { surelyAborts } from '../rules/vocabulary.ts';

const REALTIME_TRANSCRIBE_MODEL = 'gpt-live-transcribe';
const REALTIME_VOICES = ['alloy', 'ash', 'ballad', 'coral', 'echo', 'sage', 'shimmer', 'verse', 'marin', 'cedar'];
const REALTIME_FALLBACK_VOICE = 'marin';

const tool = (name: string, description: string, properties: object) => ({
  type: 'function',
  name,
  description,
  parameters: { type: 'object', properties, required: Object.keys(properties) },
});

const REALTIME_TOOLS = [
  tool(
    'run_app_commands',
    "Executes one or more app commands (navigation, switching project, creating, pausing, resuming or aborting a mission, talking to a mission's maestro, settings, panes). The only way to act on the app. Returns the result of each command.",
    {
      commands: {
        type: 'array',
        items: { type: 'object' },
        description: `App commands in execution order, at most ${MAX_HALVEK_COMMANDS}, each matching one of the documented shapes exactly.`,
      },
    },
  ),
  tool(
    'ask_workspace_agent',
    'Asks the workspace agent (a coding agent with read access to the active project, its missions, board and memory) a question about the code, the project or the missions. Returns a spoken-style answer for you to relay.',
    { question: { type: 'string', description: 'The question, in the language that the user spoke.' } },
  ),
];

export const buildSessionUpdate = (context: HalvekContext, voiceName: string): JsonObject => {
  const format = { type: 'audio/pcm', rate: 24_000 };
  const voice = REALTIME_VOICES.find((name) => name === voiceName.trim().toLowerCase()) ?? REALTIME_FALLBACK_VOICE;
  return {
    type: 'session.update',
    session: {
      type: 'realtime',
      instructions: buildRealtimeInstructions(context),
      audio: {
        input: { format, turn_detection: { type: 'server_vad' }, transcription: { model: REALTIME_TRANSCRIBE_MODEL } },
        output: { format, voice },
      },
      tools: REALTIME_TOOLS,
      tool_choice: 'auto',
    },
  };
};

export interface ToolHost {
  executeCommands: (commands: unknown[], proposer: Proposer) => Promise<HalvekExecuteResult>;
  askAgent: (question: HalvekAskInput) => Promise<HalvekAskResult>;
}

/** Never fails: the model gets each failure as a result, and may speak of it. */
export const runTool = async (
  host: ToolHost,
  { context, proposer, heard }: { context: HalvekContext; proposer: Proposer; heard: string },
  name: string,
  argumentsText: string,
): Promise<object> => {
  let args: JsonObject;
  try {
    args = objectOf(JSON.parse(argumentsText || '{}'));
  } catch {
    return badArgs('Arguments are not valid JSON.');
  }
  try {
    if (name === 'run_app_commands') {
      const { commands } = args;
      if (!Array.isArray(commands) || commands.length === 0) return badArgs('commands must be a non-empty array.');
      const isGuess = commands.some((one) => objectOf(one)['type'] === 'missionAbort') && !surelyAborts(heard);
      const { question: sayThisLast, ...done } = await host.executeCommands(commands, isGuess ? 'agent' : proposer);
      if (!sayThisLast) return done.ok ? { ok: true, results: done.results } : done;
      return done.ok
        ? { ok: true, results: done.results.map(({ ok }) => ({ ok })), sayThisLast }
        : { ...done, sayThisLast };
    }
    if (name !== 'ask_workspace_agent') return { ok: false, code: 'UNKNOWN_TOOL', message: `Unknown tool ${name}.` };
    const question = textOf(args['question'])?.trim();
    if (!question) return badArgs('question is required.');
    const answer = await host.askAgent({ transcript: cutText(question, 4000), context });
    if (!answer.ok) return { ok: false, code: answer.code, message: answer.message };
    const { reply, question: sayThisLast } = answer;
    if (!sayThisLast) return { ok: true, answer: reply };
    return { ok: true, answer: reply.slice(0, -sayThisLast.length).trim(), sayThisLast };
  } catch (error) {
    return { ok: false, code: 'TOOL_FAILED', message: error instanceof Error ? error.message : String(error) };
  }
};
