import { MISSION_LIVE_STATUSES, type MissionStatus } from '@halvek/shared/domain/mission';
import { say } from '../phrases.ts';
import { type Choice, chooseMission, type KnownMission, nameMission, newestFirst } from './choice.ts';
import {
  CALLED,
  fuzzyFindAll,
  fuzzyFindByName,
  fuzzyKey,
  matchBareName,
  matchNameAfter,
  matchNounName,
} from './names.ts';
import { type Clause, hit, refusal, type Rule } from './rule.ts';
import { any, anywhere, atStart, maybe, type Sentence, sentenceOf, slice, whole, without } from './text.ts';
import {
  ART,
  CREATE,
  LIFECYCLE_VERBS,
  MAY_MEAN_DONE,
  OPEN_PT,
  POLITE,
  SELECT_PT,
  SHOW_PT,
  START,
  START_EN,
  START_PT,
  SWITCH_TO,
} from './vocabulary.ts';

const MISSION_NOUN = any('mission|missao|task|tarefa');
export const MISSION_VERB = any(
  SWITCH_TO,
  'change to|open|show|select|focus|foca|focar',
  SHOW_PT,
  SELECT_PT,
  START,
  OPEN_PT,
);

const switchTo = (clause: Clause, { id, name }: KnownMission) =>
  hit(clause, { type: 'missionSwitch', missionId: id }, 'missionSwitch', { name });

/** Only the verb tells: a mission may be called "Close the books". */
const mayMeanDone = ({ text }: Clause) => MAY_MEAN_DONE.test(text.split(' ', 1)[0]!);

const act = (clause: Clause, type: keyof typeof LIFECYCLE_VERBS, { id, name }: KnownMission) => ({
  ...hit(clause, { type, missionId: id }, type, { name }),
  isGuess: mayMeanDone(clause),
});

const MAX_CHOICES = 4;
const askWhich = (clause: Clause, type: Choice['type'], fitting: readonly KnownMission[], missing = '') => {
  const { lang, ctx } = clause;
  const missions = newestFirst(fitting).slice(0, MAX_CHOICES);
  const names = missions.map((mission) => nameMission(mission, ctx.missions, lang)).join(', ');
  const phrase = [missing, names && say(lang, 'missionWhich', { names })].filter(Boolean).join(' ');
  return { command: null, phrase, isQuestion: true, choice: { type, missions, isGuess: mayMeanDone(clause) } } as const;
};

const tells = atStart(
  `${any(
    'tell|say to|ask|send to|diz|diga|dizer|fala|fale|falar|pede|peca|pedir|manda|mande|mandar',
    'avisa|avise|avisar|pergunta|pergunte',
  )} ${maybe('to|para|pro|pra|ao|a|o')}${maybe('the|o|a')}` +
    `(?<target>mission|maestro|missao|agent|agente|orchestrator|orquestrador)\\b ?(?<mark>[:,]?) ?(?<message>(?!:$).+)`, // a colon alone is no message
);
const TELLS_WHAT = /^ ?(?:that|to|que|para|pra) /;
const OF_ANOTHER = { en: /^(?:of|from|in|on|at) /, pt: /^(?:d[aeo]|n[ao]) / };
const IS_ENGLISH = /^(?:tell|say|ask|send) /; // whatever language the app is in
export const ruleMissionTell: Rule = (clause) => {
  const { target, mark, message } = tells(clause) ?? {};
  if (!target || !message) return null;
  const colon = message.text.indexOf(':');
  const named = colon >= 1 && colon < 60 ? fuzzyFindByName(message.raw.slice(0, colon), clause.ctx.missions) : null;
  // "tell the mission Checkout to ship it", "ask the agent of the shop": where the name ends, no rule can tell.
  const isForAnother = target.text.startsWith('miss')
    ? !mark?.text && !TELLS_WHAT.test(message.text)
    : OF_ANOTHER[IS_ENGLISH.test(clause.text) ? 'en' : 'pt'].test(message.text);
  if (!named && isForAnother) return null;
  const text = without(named ? slice(message, colon + 1) : message, TELLS_WHAT).raw.trim();
  const missionId = named?.id ?? clause.ctx.activeMissionId;
  return text ? hit(clause, { type: 'missionTell', missionId, text }, 'missionTell') : null;
};

const switches = matchNounName(MISSION_VERB, MISSION_NOUN);
export const ruleMissionSwitch: Rule = (clause) => {
  const found = switches(clause);
  if (!found) return null;
  const { verb, name } = found;
  const isAmong = (verbs: string) => verbs.split('|').includes(verb);
  const fitting = newestFirst(fuzzyFindAll(name, clause.ctx.missions));
  const certain = chooseMission(name, fitting);
  const mission = certain ?? fitting[0];
  // "start mission …" may as well ask for a new one.
  if (!mission) return isAmong(START) || isAmong(OPEN_PT) ? null : refusal(clause, 'missionMissing', { name });
  if (!certain && fitting.length > 1) return askWhich(clause, 'missionSwitch', fitting);
  if (!isAmong(START)) return switchTo(clause, mission);
  if (!certain) return null;
  return mission.status === 'paused' ? act(clause, 'missionResume', mission) : switchTo(clause, mission);
};

const LIFECYCLE = Object.entries(LIFECYCLE_VERBS).map(([type, verbs]) => ({
  type: type as keyof typeof LIFECYCLE_VERBS,
  meansActive: whole(`${any(verbs)} ${ART}${ART}${MISSION_NOUN}(?: ${CALLED}(?:atual|ativa|corrente|current|active))?`),
  nameAfter: matchNameAfter(any(verbs), MISSION_NOUN),
  nameBefore: matchBareName(any(verbs), any('mission|missao')), // "cancel the login task" is about a card
}));
/** Of several that fit, only one that works can be meant. */
const ENDS_WORK: readonly string[] = ['missionPause', 'missionAbort'];
const isAtWork = ({ status }: KnownMission) => MISSION_LIVE_STATUSES.includes(status as MissionStatus);

export const ruleMissionLifecycle: Rule = (clause) => {
  const { missions, activeMissionId } = clause.ctx;
  for (const { type, meansActive, nameAfter, nameBefore } of LIFECYCLE) {
    if (meansActive(clause)) {
      const active = missions.find(({ id }) => id === activeMissionId);
      return active ? act(clause, type, active) : refusal(clause, 'noActiveMission');
    }
    const name = (nameAfter(clause) ?? nameBefore(clause))?.name;
    if (!name) continue;
    const found = fuzzyFindAll(name, missions);
    const atWork = (found.length > 0 ? found : missions).filter(isAtWork);
    const fitting = newestFirst(atWork.length > 0 && ENDS_WORK.includes(type) ? atWork : found);
    const certain = chooseMission(name, fitting);
    if (certain) return act(clause, type, certain);
    if (found.length === 0) {
      const missing = say(clause.lang, 'missionMissing', { name });
      return askWhich(clause, type, atWork.length > 0 ? atWork : missions, missing);
    }
    const [close, other] = fitting;
    return close && !other ? { ...act(clause, type, close), isGuess: true } : askWhich(clause, type, fitting);
  }
  return null;
};

const ABOUT = 'to|for|that|about|para|pra|pro|que|de|sobre';
const creates = atStart(
  `${any(
    `${any(CREATE)} ${ART}${maybe('new|nova')}`,
    `(?:${any(START)} ${ART})?(?:new|nova) `,
    `${any(`${any(START_EN)} an?`, `${any(START_PT)} uma`)} `, // "the" would be one that is there
  )}${MISSION_NOUN}\\b ?` + `(?:[:—-]|${any(ABOUT, 'com o brief|with the brief')}(?= |$))? ?(?<brief>.*)`,
);
const E2E =
  /(?:[,;] ?)?\b(?:(?:with|com|and|e|incluindo|including) )?(?:e2e|end[ -]?to[ -]?end)(?: (?:tests?|testes?))?\b/;
const NOT_YET =
  /[,;]? ?(?:(?:but|and|mas|e) )?(?:do not|don['’]t|nao) (?:start|begin|run|comeca|comecar|comece|inicia|iniciar|inicie)(?: (?:it|ela))?(?: (?:yet|now|ainda|agora))?$/;

const SQUAD_LEAD = `(?<![^ ,;])${any('with|using|com|usando|na|no|in|on')} ${maybe('the|a|o')}`;
const SQUAD_NOUN = any('squad|team|time|equipe');
const SQUAD_PHRASES = [
  anywhere(`(?<phrase>${SQUAD_LEAD}${SQUAD_NOUN} ${CALLED}(?<name>.+))`),
  anywhere(`(?<phrase>${SQUAD_LEAD}(?<name>[^,;]{1,200}) ${SQUAD_NOUN} ?)$`),
];
const takeSquad = (brief: Sentence, { squads }: Clause['ctx']) => {
  for (const match of SQUAD_PHRASES) {
    const found = match(brief);
    const squad = found && fuzzyFindByName(found.name!.raw, squads);
    if (squad) return { squadId: squad.id, rest: without(slice(brief, 0, -found.phrase!.raw.length), / ?[,;] ?$/) };
  }
  return { squadId: null, rest: brief };
};

const isMerelyPolite = whole(`(?:${any(POLITE, 'me')}[, ]*)+`); // "for me, please"

export const ruleMissionCreate: Rule = (clause) => {
  const said = creates(clause)?.brief;
  if (!said) return null;
  const [e2e, start] = [E2E.test(said.text), !NOT_YET.test(said.text)];
  const { squadId, rest } = takeSquad(sentenceOf(without(said, NOT_YET, E2E).raw), clause.ctx);
  const brief = without(rest, /^[ :,–—-]+/, /(?<![ .])[ .]+$/, new RegExp(`^(?:${ABOUT}) `)).raw;
  if (!brief || isMerelyPolite(sentenceOf(brief))) {
    return hit(clause, { type: 'navigate', screen: 'squads' }, 'navigate_squads');
  }
  const key = fuzzyKey(brief);
  const known = key && clause.ctx.missions.find(({ name }) => fuzzyKey(name) === key);
  if (known) return switchTo(clause, known);
  return hit(clause, { type: 'missionCreate', brief, squadId, mode: 'squad', e2e, start }, 'missionCreate');
};
