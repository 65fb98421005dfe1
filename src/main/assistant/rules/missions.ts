import { MISSION_LIVE_STATUSES, type MissionStatus } from '@halvek/shared/domain/mission';
import { say } from '../phrases.ts';
import { CALLED, fuzzyFindAll, fuzzyFindByName, fuzzyKey, matchNounName } from './names.ts';
import { type Answer, type Clause, hit, refusal, type Rule } from './rule.ts';
import { any, anywhere, atStart, maybe, type Sentence, sentenceOf, slice, whole, without } from './text.ts';
import { ART, CREATE, OPEN_PT, SELECT_PT, SHOW_PT, SWITCH_TO } from './vocabulary.ts';

const MISSION_NOUN = any('mission|missao|task|tarefa');
const RESUME_LIKE =
  'start|launch|make|begin|inicia|iniciar|inicie|comeca|comecar|comece|lanca|lancar|lance|faz|fazer|faca';
export const MISSION_VERB = any(
  SWITCH_TO,
  'change to|open|show|select|focus|foca|focar',
  SHOW_PT,
  SELECT_PT,
  RESUME_LIKE,
  OPEN_PT,
);

type Named = Clause['ctx']['missions'][number];

const switchTo = (clause: Clause, { id, name }: Named) =>
  hit(clause, { type: 'missionSwitch', missionId: id }, 'missionSwitch', { name });

const MAX_CHOICES = 4;
const askWhich = ({ lang }: Clause, missions: readonly Named[], missing = ''): Answer => {
  const names = missions.slice(0, MAX_CHOICES).map(({ name }) => `“${name}”`);
  const phrases = [missing, names.length > 0 && say(lang, 'missionWhich', { names: names.join(', ') })];
  return { command: null, phrase: phrases.filter(Boolean).join(' '), isQuestion: true };
};

const tells = atStart(
  `${any(
    'tell|say to|ask|send to|diz|diga|dizer|fala|fale|falar|pede|peca|pedir|manda|mande|mandar',
    'avisa|avise|avisar|pergunta|pergunte',
  )} ${maybe('to|para|pro|pra|ao|a|o')}${maybe('the|o|a')}` +
    `${any('mission|maestro|missao|agent|agente|orchestrator|orquestrador')}\\b ?[:,]? ?(?<message>(?!:$).+)`, // a colon alone is no message
);
export const ruleMissionTell: Rule = (clause) => {
  const message = tells(clause)?.message;
  if (!message) return null;
  const colon = message.text.indexOf(':');
  const named = colon >= 1 && colon < 60 ? fuzzyFindByName(message.raw.slice(0, colon), clause.ctx.missions) : null;
  const text = without(named ? slice(message, colon + 1) : message, /^ ?(?:that|to|que|para|pra) /).raw.trim();
  const missionId = named?.id ?? clause.ctx.activeMissionId;
  return text ? hit(clause, { type: 'missionTell', missionId, text }, 'missionTell') : null;
};

const switches = matchNounName(MISSION_VERB, MISSION_NOUN);
export const ruleMissionSwitch: Rule = (clause) => {
  const found = switches(clause);
  if (!found) return null;
  const { verb, name } = found;
  const isAmong = (verbs: string) => verbs.split('|').includes(verb);
  const fitting = fuzzyFindAll(name, clause.ctx.missions);
  if (fitting.length > 1) return askWhich(clause, fitting);
  const [mission] = fitting;
  // "start mission …" may as well ask for a new one.
  if (!mission) return isAmong(RESUME_LIKE) || isAmong(OPEN_PT) ? null : refusal(clause, 'missionMissing', { name });
  return isAmong(RESUME_LIKE) && mission.status === 'paused'
    ? hit(clause, { type: 'missionResume', missionId: mission.id }, 'missionResume', { name: mission.name })
    : switchTo(clause, mission);
};

const LIFECYCLE = (
  [
    ['missionPause', 'pause|hold|pausa|pausar|suspende|suspender'],
    ['missionResume', 'resume|continue|unpause|retoma|retomar|retome|continua|continuar|despausa'],
    [
      'missionAbort',
      'abort|cancel|stop|kill|aborta|abortar|aborte|cancela|cancelar|cancele|para|parar|pare|encerra|encerrar|interrompe|interromper',
    ],
    ['missionArchive', 'archive|arquiva|arquivar|arquive'],
    ['missionDelete', 'delete|remove|erase|apaga|apagar|apague|exclui|excluir|exclua|deleta|deletar|remover|remova'],
  ] as const
).map(([type, verbs]) => ({
  type,
  match: whole(`${any(verbs)} ${ART}${MISSION_NOUN}(?: ${CALLED}(?:atual|ativa|corrente|current|active|(?<name>.+)))?`),
}));
/** Of several that fit, only one that works can be meant. */
const ENDS_WORK: readonly string[] = ['missionPause', 'missionAbort'];
const isAtWork = ({ status }: Named) => MISSION_LIVE_STATUSES.includes(status as MissionStatus);
const act = (clause: Clause, type: (typeof LIFECYCLE)[number]['type'], { id, name }: Named) =>
  hit(clause, { type, missionId: id }, type, { name });

export const ruleMissionLifecycle: Rule = (clause) => {
  for (const { type, match } of LIFECYCLE) {
    const found = match(clause);
    if (!found) continue;
    const { missions, activeMissionId } = clause.ctx;
    const name = found.name?.raw;
    if (!name) {
      const active = missions.find(({ id }) => id === activeMissionId);
      return active ? act(clause, type, active) : refusal(clause, 'noActiveMission');
    }
    const fitting = fuzzyFindAll(name, missions);
    const atWork = fitting.filter(isAtWork);
    const [mission, other] = atWork.length > 0 && ENDS_WORK.includes(type) ? atWork : fitting;
    if (mission && !other) return act(clause, type, mission);
    if (mission) return askWhich(clause, fitting);
    const missing = say(clause.lang, 'missionMissing', { name });
    return askWhich(clause, missions.some(isAtWork) ? missions.filter(isAtWork) : missions, missing);
  }
  return null;
};

const ABOUT = 'to|for|that|about|para|pra|pro|que|de|sobre';
const creates = atStart(
  `${any(`${any(CREATE)} ${ART}${maybe('new|nova')}`, `(?:${any(RESUME_LIKE)} ${ART})?(?:new|nova) `)}${MISSION_NOUN}\\b ?` +
    `(?:[:—-]|${any(ABOUT, 'com o brief|with the brief')}(?= |$))? ?(?<brief>.*)`,
);
const E2E =
  /(?:[,;] ?)?\b(?:(?:with|com|and|e|incluindo|including) )?(?:e2e|end[ -]?to[ -]?end)(?: (?:tests?|testes?))?\b/;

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

export const ruleMissionCreate: Rule = (clause) => {
  const said = creates(clause)?.brief;
  if (!said) return null;
  const e2e = E2E.test(said.text);
  const { squadId, rest } = takeSquad(sentenceOf(without(said, E2E).raw), clause.ctx);
  const brief = without(rest, /^[ :,–—-]+/, /(?<![ .])[ .]+$/, new RegExp(`^(?:${ABOUT}) `)).raw;
  if (!brief) return hit(clause, { type: 'navigate', screen: 'squads' }, 'navigate_squads');
  const key = fuzzyKey(brief);
  const known = key && clause.ctx.missions.find(({ name }) => fuzzyKey(name) === key);
  if (known) return switchTo(clause, known);
  return hit(clause, { type: 'missionCreate', brief, squadId, mode: 'squad', e2e, start: true }, 'missionCreate');
};
