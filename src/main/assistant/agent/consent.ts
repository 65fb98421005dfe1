/** What needs the person's word, and how they are asked for it. */
import type { HalvekCommand } from '@halvek/shared/ipc/halvek';
import { cutText } from '@halvek/shared/values';
import { currentLanguage } from '../../common/sentences.ts';
import type { AppState, StateView } from '../../state/index.ts';
import { langOf } from '../phrases.ts';
import { nameMission } from '../rules/choice.ts';
import { say } from './texts.ts';

/** "person": an interpreter of their own words. "agent": somebody who has read what others wrote. */
export type Proposer = 'person' | 'agent';

/** These only show something. */
const HARMLESS: readonly HalvekCommand['type'][] = [
  'navigate',
  'cockpitTab',
  'workspaceActivate',
  'missionSwitch',
  'gridLayout',
  'sidebarToggle',
  'stopNarration',
  'help',
];

export const needsWord = (command: HalvekCommand, proposer: Proposer): boolean => {
  if (proposer === 'person') {
    // They may have been misheard, and these can't be undone or cost money. Without a project, a mission is refused.
    return (
      command.type === 'missionDelete' ||
      (command.type === 'missionCreate' && command.start && command.workspaceId !== undefined)
    );
  }
  return !HARMLESS.includes(command.type) && !(command.type === 'workspaceOpen' && !command.path); // they pick it
};

/** Its end can't be counterfeited by a text within it. */
const quoted = (text: string) => `“${text.replace(/[\s"“”]+/g, ' ').trim()}”`;

type Known = Pick<StateView, 'missions' | 'workspaces' | 'panes'>;
type State = Pick<AppState, 'get' | 'squads'>;

/** With the team that it would get anyway, so that it can be named. */
export const withTeam = (command: HalvekCommand, { squads }: State): HalvekCommand => {
  if (command.type !== 'missionCreate') return command;
  const named = squads.squadById(command.squadId);
  const team = named ?? (command.mode === 'squad' ? squads.catalog().squads[0] : null);
  return { ...command, squadId: team?.id ?? null };
};

/** The records that a command is about, by their names. */
const nameOf = (command: HalvekCommand, { missions, workspaces, panes }: Known): string => {
  const nameIn = (records: readonly { id: string; name: string }[], id: string) =>
    records.find((record) => record.id === id)?.name ?? id;
  if ('missionId' in command) return nameIn(missions, command.missionId ?? '');
  if (command.type === 'paneClose') {
    const pane = panes.find(({ id }) => id === command.paneId);
    return pane?.agentId ?? pane?.adapter ?? command.paneId ?? '';
  }
  return 'workspaceId' in command && command.workspaceId ? nameIn(workspaces, command.workspaceId) : '';
};
export const namesIn = (commands: readonly HalvekCommand[], known: Known): string[] =>
  commands.map((command) => nameOf(command, known)).filter(Boolean);

/** What a command does, in words that follow "Shall I". */
const deedOf = (command: HalvekCommand, state: State, show: (text: string) => string): string => {
  const known = state.get();
  const name = show(nameOf(command, known));
  switch (command.type) {
    case 'missionCreate': {
      const team = state.squads.catalog().squads.find(({ id }) => id === command.squadId);
      const where = command.workspaceId ? say('inProject', { name }) : '';
      const who = team ? say('withTeam', { name: show(team.name) }) : '';
      return say(command.start ? 'missionStart' : 'missionCreate', { where, who, text: show(command.brief) });
    }
    case 'missionTell':
      return say('missionTell', { name: missionName(command.missionId, known), text: show(command.text) });
    case 'missionPause':
    case 'missionResume':
    case 'missionAbort':
    case 'missionArchive':
    case 'missionDelete':
      return say(command.type, { name: missionName(command.missionId, known) });
    case 'workspaceOpen':
      return say('workspaceOpen', { name: show(command.path ?? '') });
    case 'workspaceClose':
    case 'paneClose':
      return say(command.type, { name });
    case 'settingsSet':
      return say('settingsSet', {
        text: Object.entries(command.patch)
          .map(([field, value]) => `${field} = ${show(String(value))}`)
          .join(', '),
      });
    case 'paneCreate':
      return say('paneCreate', {
        name: command.adapter ? ` ${command.adapter}` : '',
        where: command.workspaceId ? say('inProject', { name }) : '',
      });
    default:
      return say('show');
  }
};

const missionName = (id: string | null, { missions }: Known): string => {
  if (id === null) return say('newMission');
  const mission = missions.find((one) => one.id === id);
  return mission ? nameMission(mission, missions, langOf(currentLanguage())) : quoted(id);
};

export interface Question {
  /** Whole, so that the person can read all that they confirm. */
  shown: string;
  /** The same; of a long text the beginning, as it may be read aloud. */
  spoken: string;
}

const MOST_SPOKEN = 200;

export const questionFor = (commands: readonly HalvekCommand[], state: State): Question => {
  let isCut = false;
  const ask = (show: (text: string) => string) =>
    say('question', { deeds: commands.map((command) => deedOf(command, state, show)).join('; ') });
  const spoken = ask((text) => {
    if (text.length <= MOST_SPOKEN) return quoted(text);
    isCut = true;
    return quoted(`${cutText(text, MOST_SPOKEN - 1)}…`);
  });
  return { shown: ask(quoted), spoken: isCut ? `${say('restIsShown')} ${spoken}` : spoken };
};
