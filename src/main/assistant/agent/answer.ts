/** Whether words answer the app's question. Consent is the whole sentence: whoever says more wants something else. */
import type { HalvekCommand } from '@halvek/shared/ipc/halvek';
import { isInDoubt, plainWords, readReply } from '../../common/consent.ts';
import { normalizeHalvekText } from '../rules/text.ts';
import {
  CHANGE_PT,
  CLOSE,
  CREATE,
  LIFECYCLE_VERBS,
  MAY_MEAN_DONE,
  OPEN_PT,
  POLITE,
  START,
} from '../rules/vocabulary.ts';

export interface Asked {
  commands: readonly HalvekCommand[];
  /** Of what they concern, in full. */
  names: readonly string[];
  /** What was said right before the question, or since. If it asks something too, a mere yes may be meant for that. */
  before: string;
}

/** "unclear": too little to destroy something, so it is asked once more. null: the words are about something else. */
export type Answer = 'yes' | 'no' | 'unclear' | null;

const TAKE_BACK = 'cancel|cancela|cancelar|cancele';
const IT = 'it|that|this|the|a|o|as|os|ela|ele|essa|esse|esta|este';

/** What begins with these words concerns such a thing. */
const NOUNS: Record<string, string> = {
  mission: 'mission|missao',
  workspace: 'project|projeto|folder|pasta',
  pane: 'terminal|pane|painel',
  settings: 'settings|configuracoes',
};
const VERBS: Partial<Record<HalvekCommand['type'], string>> = {
  ...LIFECYCLE_VERBS,
  missionCreate: `${START}|${CREATE}`,
  workspaceOpen: `open|${OPEN_PT}`,
  paneCreate: `open|${OPEN_PT}`,
  workspaceClose: CLOSE,
  paneClose: CLOSE,
  settingsSet: `change|${CHANGE_PT}`,
};

const DESTROYS: readonly HalvekCommand['type'][] = ['missionDelete', 'missionAbort', 'paneClose'];

export const answerTo = (words: string, { commands, names, before }: Asked): Answer => {
  let said = ` ${plainWords(words)} `;
  const [command, other] = commands;
  const own = { no: TAKE_BACK, filler: POLITE, verb: '' };
  // Of several things, whoever names one may want that one alone.
  if (command && !other) {
    own.filler += `|${IT}|${NOUNS[/^[a-z]+/.exec(command.type)![0]] ?? ''}`;
    own.verb = VERBS[command.type] ?? ''; // "yes, cancel it" may be just what was asked
  }
  if (!other) {
    for (const name of names.map(plainWords)) if (!readReply(name, own)) said = said.replace(` ${name} `, ' it ');
  }

  const kinds = readReply(said.trim(), own);
  if (!kinds) return null;
  if (kinds.has('no')) return 'no';
  const isVague = isInDoubt(words) || (command?.type === 'missionAbort' && MAY_MEAN_DONE.test(said));
  const yes = isVague ? 'unclear' : 'yes';
  if (kinds.has('confirm')) return yes;
  if (before.includes('?')) return null;
  if (kinds.has('yes') || kinds.has('may') || kinds.has('goOn')) return yes;
  const isHalf = kinds.has('half') || kinds.has('surely');
  if (command?.type === 'missionAbort' && !isHalf) return null; // "stop!" may be for the voice that asks
  const isSlight = !commands.some(({ type }) => DESTROYS.includes(type));
  return isSlight && (isHalf || kinds.has('verb')) ? yes : 'unclear';
};

const ORDERS = [...Object.values(LIFECYCLE_VERBS), START, CREATE, CLOSE, CHANGE_PT, OPEN_PT, 'open|show|tell'].join(
  '|',
);
/** Without the comma, "não apaga" is "don't delete". */
const WANTS_ANOTHER = new RegExp(
  `^ *(?:no|nao) *[,.;!–—-]+ *(?:(?:${POLITE}|just|so)[, ]+)*(?:(?:${ORDERS}) |(?:the|a|o) (?:other|outr[ao]))`,
);

/** "No, I still need it": no more than that has to be understood. */
export const refuses = (words: string): boolean =>
  /^ *(?:no *[,.;!–—-]|n[aã]o(?![\p{L}\p{M}])|don['’]t |do not )/iu.test(words.normalize()) &&
  !WANTS_ANOTHER.test(normalizeHalvekText(words.normalize()));
