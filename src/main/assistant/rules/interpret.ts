/** A transcript in English or Portuguese as app commands, without any model. */
import { type HalvekContext, type HalvekInterpretResult, MAX_HALVEK_COMMANDS } from '@halvek/shared/ipc/halvek';
import { langOf, say } from '../phrases.ts';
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
import type { Answer, Clause, Rule } from './rule.ts';
import { ruleLocale, ruleSettingsToggle, ruleSettingsValue } from './settings.ts';
import { any, atStart, type Sentence, sentenceOf, splitClauses, stripEdges, without } from './text.ts';

/** Rules whose message or brief runs to the end of the transcript, across every "and". */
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

const WAKE_PREFIX = /^(?:(?:ok|hey|ei|oi|e ai) )?halvek[,: ]+(?:please |por favor[, ]+)?/;

const firstAnswer = (rules: readonly Rule[], clause: Clause): Answer | null => {
  for (const rule of rules) {
    const answer = rule(clause);
    if (answer) return answer;
  }
  return null;
};

const meansToSwitch = atStart(`${any(WS_VERB, MISSION_VERB, 'resume|retoma|retomar|retome')} `);

/** What "the mission" and "this project" mean after a clause. Where that is not sure, they mean nothing. */
const focusAfter = (clause: Sentence, command: Answer['command'] | undefined): Partial<HalvekContext> => {
  if (!command) return meansToSwitch(clause) ? { activeMissionId: null, activeWorkspaceId: null } : {};
  if (command.type === 'missionSwitch' || command.type === 'missionResume')
    return { activeMissionId: command.missionId };
  if (command.type === 'workspaceActivate') return { activeMissionId: null, activeWorkspaceId: command.workspaceId };
  if (command.type === 'workspaceOpen') return { activeMissionId: null, activeWorkspaceId: null };
  return command.type === 'missionCreate' ? { activeMissionId: null } : {};
};

const hitsOfClauses = (all: Clause): Answer[] => {
  const hits: Answer[] = [];
  let focus: Partial<HalvekContext> = {};
  for (const clause of splitClauses(all)) {
    const answer = firstAnswer(RULES, { ...clause, lang: all.lang, ctx: { ...all.ctx, ...focus } });
    const command = answer?.command;
    // The page would send it to whichever mission it shows.
    const isAstray = command?.type === 'missionTell' && command.missionId === null && focus.activeMissionId === null;
    const counts = answer?.isQuestion || (command && !isAstray);
    if (counts && hits.push(answer) === MAX_HALVEK_COMMANDS) break;
    focus = { ...focus, ...focusAfter(clause, command) };
  }
  return hits;
};

export const interpretHalvekRules = (transcript: string, ctx: HalvekContext): HalvekInterpretResult => {
  const all = { ...without(stripEdges(sentenceOf(transcript)), WAKE_PREFIX), lang: langOf(ctx.locale), ctx };
  const tail = firstAnswer(TAIL_RULES, all);
  const hits = tail ? [tail] : hitsOfClauses(all);
  const answers =
    hits.length > 0 ? hits : [firstAnswer(RULES, all) ?? { command: null, phrase: say(all.lang, 'unknown') }];
  const commands = answers.flatMap(({ command }) => command ?? []);
  const phrasesOf = (some: Answer[]) => some.flatMap(({ phrase }) => phrase || []).join(' ');
  const questions = answers.filter(({ isQuestion }) => isQuestion);
  return {
    commands,
    say: phrasesOf(answers.filter(({ isQuestion }) => !isQuestion)),
    source: 'rules',
    confidence: commands.length > 0 ? 0.7 : 0,
    ...(questions.length > 0 && { lastWord: phrasesOf(questions) }),
  };
};
