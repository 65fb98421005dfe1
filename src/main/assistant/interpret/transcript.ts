/** What becomes of the person's words: an answer to what the app has asked, or commands, some of which it asks about first. */
import type { HalvekInterpretInput, HalvekInterpretResult } from '@halvek/shared/ipc/halvek';
import { answerTo, refuses } from '../agent/answer.ts';
import { type CommandExchange, QUESTION_MS } from '../agent/commands.ts';
import { needsWord } from '../agent/consent.ts';
import { isAdrift } from '../agent/place.ts';
import { say } from '../agent/texts.ts';
import { langOf, say as sayIn } from '../phrases.ts';
import { type Choice, chooseMission } from '../rules/choice.ts';
import type { RulesResult } from '../rules/interpret.ts';
import { surelyAborts } from '../rules/vocabulary.ts';

/** `evaded`: the app's question before, which these words do not answer. */
export type Interpret = (input: HalvekInterpretInput, evaded: string | null) => Promise<RulesResult>;

const nothing = { commands: [], say: '', source: 'rules', confidence: 1 } satisfies HalvekInterpretResult;

export const createTranscriptReader = (
  interpret: Interpret,
  commands: Pick<CommandExchange, 'evaded' | 'hear' | 'propose' | 'settle'>,
) => {
  /** Which of several missions was meant: the next words may tell. */
  let open: (Choice & { until: number }) | undefined;
  const choose = ({ transcript, context }: HalvekInterpretInput): RulesResult | null => {
    const chosen = open && Date.now() < open.until && chooseMission(transcript, open.missions, true);
    if (!open || !chosen) return null;
    const phrase = sayIn(langOf(context.locale), open.type, { name: chosen.name });
    const command = { type: open.type, missionId: chosen.id };
    return { ...nothing, commands: [command], say: phrase, guesses: open.isGuess ? [command] : [] };
  };

  return async (input: HalvekInterpretInput): Promise<HalvekInterpretResult> => {
    const { transcript, context } = input;
    const outcome = await commands.hear(transcript);
    if (outcome !== null) return { ...nothing, lastWord: outcome };

    if (open && Date.now() < open.until && answerTo(transcript, { commands: [], names: [], before: '' }) === 'no') {
      open = undefined;
      return { ...nothing, lastWord: say('cancelled') };
    }
    const { choice, guesses = [], ...found } = choose(input) ?? (await interpret(input, commands.evaded));
    open = choice && { ...choice, until: Date.now() + QUESTION_MS };
    if (found.commands.length === 0) {
      return !found.lastWord && commands.evaded && refuses(transcript)
        ? { ...nothing, lastWord: say('cancelled') }
        : found;
    }
    const from = { workspaceId: context.activeWorkspaceId, missionId: context.activeMissionId };
    const settled = commands.settle(found.commands, from);
    if (isAdrift(settled)) return nothing; // the agent may ask what is meant
    let isHeld = false;
    const waits = settled.map((command, at) => {
      const isGuess =
        guesses.includes(found.commands[at]!) ||
        (found.source === 'llm' && command.type === 'missionAbort' && !surelyAborts(transcript));
      if (isGuess || needsWord(command, 'person')) isHeld = true;
      return isHeld && needsWord(command, 'agent'); // what comes after may be for the mission that is not there yet
    });
    const waiting = settled.filter((_, at) => waits[at]);
    if (waiting.length === 0) return { ...found, commands: settled };
    if (found.lastWord) {
      open = undefined;
      return nothing; // two questions at once: the agent may sort them out
    }
    const atOnce = settled.filter((_, at) => !waits[at]);
    return { ...found, commands: atOnce, say: '', lastWord: commands.propose(waiting) };
  };
};
