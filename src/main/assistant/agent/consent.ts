/** What needs the person's word, how he is asked for it, and what counts as his answer. */
import type { HalvekCommand } from '@halvek/shared/ipc/halvek';
import { cutText } from '@halvek/shared/values';
import type { StateView } from '../../state/index.ts';
import { say } from './texts.ts';

/** "person": an interpreter of his own words. "agent": somebody who has read what others wrote. */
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
  if (proposer === 'person') return command.type === 'missionDelete'; // he may have been misheard
  return !HARMLESS.includes(command.type) && !(command.type === 'workspaceOpen' && !command.path); // he picks the folder
};

/** "pode" begins many other requests. */
const YES =
  /^(?:(?:sim|confirm[aor]?|confirmar|yes|do it|go ahead|pode,? (?:sim|apagar|excluir|deletar|remover))(?![\p{L}\p{M}\p{N}])|pode[.!]*$)/iu;
const NO = /(?<![\p{L}\p{N}])(?:n[aã]o|^no|not|don['’]t|cancel|cancelar?|cancele)(?![\p{L}\p{M}\p{N}])/iu;
/** Takes back a yes. In other requests it may be the Portuguese "in the". */
const LATER_NO = /(?<![\p{L}\p{N}])no(?![\p{L}\p{M}\p{N}])/iu;

const NAMED = /(?<![\p{L}\p{N}])confirm(?:[aor]|ar)?(?![\p{L}\p{M}\p{N}])/iu;

/** null: these words answer something else. After `others`, which ask something too, a mere yes may be meant for that. */
export const isConsent = (words: string, others: string): boolean | null => {
  const said = words.normalize().trim();
  const isYes = YES.test(said) && (!others.includes('?') || NAMED.test(said));
  if (NO.test(said) || (isYes && LATER_NO.test(said))) return false;
  return isYes || null;
};

const MAX_QUOTE = 200;
/** An agent's text can't end the quotation, and go on as if the app spoke. */
const quoted = (text: string) => {
  const plain = text.replace(/[\s"“”]+/g, ' ').trim();
  return `“${plain.length > MAX_QUOTE ? `${cutText(plain, MAX_QUOTE - 1)}…` : plain}”`;
};

type Known = Pick<StateView, 'missions' | 'workspaces' | 'panes'>;

/** What a command does, in words that follow "Shall I". */
export const deedOf = (command: HalvekCommand, { missions, workspaces, panes }: Known): string => {
  const nameIn = (records: readonly { id: string; name: string }[], id: string) =>
    quoted(records.find((record) => record.id === id)?.name ?? id);
  switch (command.type) {
    case 'missionCreate':
      return say(command.start ? 'missionStart' : 'missionCreate', { text: quoted(command.brief) });
    case 'missionTell':
      return say('missionTell', { name: nameIn(missions, command.missionId ?? ''), text: quoted(command.text) });
    case 'missionPause':
    case 'missionResume':
    case 'missionAbort':
    case 'missionArchive':
    case 'missionDelete':
      return say(command.type, { name: nameIn(missions, command.missionId) });
    case 'workspaceOpen':
      return say('workspaceOpen', { name: quoted(command.path ?? '') });
    case 'workspaceClose':
      return say('workspaceClose', { name: nameIn(workspaces, command.workspaceId) });
    case 'settingsSet':
      return say('settingsSet', {
        text: Object.entries(command.patch)
          .map(([name, value]) => `${name} = ${quoted(String(value))}`)
          .join(', '),
      });
    case 'paneCreate':
      return say('paneCreate', { name: command.adapter ?? '' }).trim();
    case 'paneClose': {
      const pane = panes.find(({ id }) => id === command.paneId);
      return say('paneClose', { name: quoted(pane?.agentId ?? pane?.adapter ?? command.paneId ?? '') });
    }
    default:
      return say('show');
  }
};
