/** A transcript in English or Portuguese as app commands, without any model. */
import {
  type HalvekCommand,
  type HalvekContext,
  type HalvekInterpretResult,
  MAX_HALVEK_COMMANDS,
} from '@halvek/shared/ipc/halvek';
import { langOf } from '../phrases.ts';
import {
  MISSION_VERB,
  ruleMissionCreate,
  ruleMissionLifecycle,
  ruleMissionSwitch,
  ruleMissionTell,
} from './missions.ts';
import { ruleCockpitTab, ruleHelp, ruleNavigate, ruleSidebar, ruleStop } from './navigation.ts';
import { ruleGrid, rulePaneClose, rulePaneCreate } from './panes.ts';
import { ruleWorkspaceActivate, ruleWorkspaceClose, ruleWorkspaceOpen, WS_VERB } from './projects.ts';
import type { Choice } from './choice.ts';
import { type Answer, type Clause, refusal, type Rule } from './rule.ts';
import { ruleLocale, ruleSettingsToggle, ruleSettingsValue } from './settings.ts';
import {
  any,
  atStart,
  normalizeHalvekText,
  type Sentence,
  sentenceOf,
  splitClauses,
  stripEdges,
  without,
} from './text.ts';
import { POLITE } from './vocabulary.ts';

/** Their message or brief runs to the end of the transcript, across every "and". */
const TAIL_RULES = [ruleMissionTell, ruleMissionCreate];

const RULES = [
  ruleHelp,
  ruleStop,
  ruleSidebar,
  ruleCockpitTab,
  ruleLocale,
  ruleSettingsToggle,
  ruleSettingsValue,
  ruleGrid,
  rulePaneCreate,
  rulePaneClose,
  ruleWorkspaceOpen,
  ruleWorkspaceClose,
  ruleWorkspaceActivate,
  ruleNavigate, // before the missions: "tela de nova missao" names none
  ruleMissionTell,
  ruleMissionSwitch,
  ruleMissionLifecycle,
  ruleMissionCreate,
];

const WAKE_PREFIX = /^(?:(?:ok|hey|ei|oi|e ai) )?halvek[,: ]+/;
const POLITE_START = new RegExp(
  `^(?:${any(POLITE, 'yes|sim|ok|okay', 'can you|could you|would you|(?:voce )?(?:pode|poderia)')}[, ]+)+`,
);
/** Tried only where a run of them begins: from each place within a long one, it would read the rest again. */
const POLITE_END = new RegExp(`(?<![, ]|[, ]${any(POLITE, 'right(?= now)')})(?:[, ]+${any(POLITE)})+$`);

const firstAnswer = (rules: readonly Rule[], clause: Clause): Answer | null => {
  for (const rule of rules) {
    const answer = rule(clause);
    if (answer) return answer;
  }
  return null;
};

const meansToSwitch = atStart(`${any(WS_VERB, MISSION_VERB, 'resume|retoma|retomar|retome')} `);

/** A name that holds an "and" is no two wishes: the patterns see letters in its place. */
const hideNames = ({ raw, text, ctx }: Clause): Sentence => {
  let shown = text;
  for (const { name } of [...ctx.missions, ...ctx.workspaces, ...ctx.squads]) {
    const said = normalizeHalvekText(name.replace(/\s+/g, ' '));
    if ([...splitClauses({ raw: said, text: said })].length > 1)
      shown = shown.replaceAll(said, 'x'.repeat(said.length));
  }
  return { raw, text: shown };
};

/** What "the mission" and "this project" mean after a clause. Where that is not sure, they mean nothing. */
const focusAfter = (clause: Sentence, command: Answer['command'] | undefined): Partial<HalvekContext> => {
  if (!command) return meansToSwitch(clause) ? { activeMissionId: null, activeWorkspaceId: null } : {};
  if (command.type === 'missionSwitch' || command.type === 'missionResume')
    return { activeMissionId: command.missionId };
  if (command.type === 'workspaceActivate') return { activeMissionId: null, activeWorkspaceId: command.workspaceId };
  if (command.type === 'workspaceOpen') return { activeMissionId: null, activeWorkspaceId: null };
  return command.type === 'missionCreate' ? { activeMissionId: null } : {};
};

/** All of the sentence, or a refusal: whoever wants two things is not served with one. */
const answersTo = (all: Clause): Answer[] => {
  const answers: Answer[] = [];
  let focus: Partial<HalvekContext> = {};
  for (const { clause, rest } of splitClauses(hideNames(all))) {
    const here = (sentence: Sentence) => ({ ...sentence, lang: all.lang, ctx: { ...all.ctx, ...focus } });
    const tail = firstAnswer(TAIL_RULES, here(without(rest, POLITE_START)));
    const answer = tail ?? firstAnswer(RULES, here(without(clause, POLITE_START, POLITE_END)));
    const command = answer?.command;
    // The page would send it to whichever mission it shows.
    const isAstray = command?.type === 'missionTell' && command.missionId === null && focus.activeMissionId === null;
    if (!answer || isAstray || answers.length === MAX_HALVEK_COMMANDS) return [refusal(all, 'unknown')];
    if (!command && !answer.isQuestion) return [answer];
    answers.push(answer);
    if (tail) break;
    focus = { ...focus, ...focusAfter(clause, command) };
  }
  return answers;
};

export interface RulesResult extends HalvekInterpretResult {
  /** What the person is asked to choose from. */
  choice?: Choice;
  /** These are only close to what was said. */
  guesses?: readonly HalvekCommand[];
}

export const interpretHalvekRules = (transcript: string, ctx: HalvekContext): RulesResult => {
  const all = { ...without(stripEdges(sentenceOf(transcript)), WAKE_PREFIX), lang: langOf(ctx.locale), ctx };
  const found = answersTo(all);
  const answers = found.length > 0 ? found : [refusal(all, 'unknown')];
  const commands = answers.flatMap(({ command }) => command ?? []);
  const phrasesOf = (some: Answer[]) => some.flatMap(({ phrase }) => phrase || []).join(' ');
  const questions = answers.filter(({ isQuestion }) => isQuestion);
  const choice = questions.at(-1)?.choice;
  const guesses = answers.flatMap(({ command, isGuess }) => (command && isGuess ? command : []));
  return {
    commands,
    say: phrasesOf(answers.filter(({ isQuestion }) => !isQuestion)),
    source: 'rules',
    confidence: commands.length > 0 ? 0.7 : 0,
    ...(questions.length > 0 && { lastWord: phrasesOf(questions) }),
    ...(choice && { choice }),
    ...(guesses.length > 0 && { guesses }),
  };
};
