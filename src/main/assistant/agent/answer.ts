/** Whether words answer the app's question. Consent is the whole sentence: whoever says more wants something else. */
import type { HalvekCommand } from '@halvek/shared/ipc/halvek';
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

const PHRASES = {
  named: 'confirm|confirmed|i confirm|confirma|confirmo|confirmar|confirmado',
  yes: 'yes|yep|yup|sim|do it|do that|go ahead|go for it|pode|pode sim|faz isso',
  // People say these while they think, too.
  half: 'ok|okay|yeah|ya|sure|i m sure|alright|all right|right|fine|of course|absolutely|definitely|no problem|claro|certo|beleza|isso|isso mesmo|com certeza|ta|ta bom|tudo bem|pode ser|sem problema',
  no: 'no|nope|not|not now|don t|do not|never mind|leave it|wait|hold on|later|nao|agora nao|espera|espere|depois|deixa|deixa pra la',
  filler: `${POLITE}|i mean|quer dizer|uh|er|hm|oh|ah|ne`,
};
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

type Kind = keyof typeof PHRASES | 'verb';
const MOST_WORDS = 3;

/** What each phrase of a sentence is; null when one is unknown. */
const kindsIn = (sentence: string, phrases: ReadonlyMap<string, Kind>): Set<Kind> | null => {
  const kinds = new Set<Kind>();
  let rest = sentence.split(' ');
  while (rest.length > 0) {
    const phrase = Array.from({ length: MOST_WORDS }, (_, less) => rest.slice(0, MOST_WORDS - less)).find((words) =>
      phrases.has(words.join(' ')),
    );
    if (!phrase) return null;
    kinds.add(phrases.get(phrase.join(' '))!);
    rest = rest.slice(phrase.length);
  }
  return kinds;
};

/** Letters of any script count: what is not understood must not get lost. */
const plain = (text: string) =>
  normalizeHalvekText(text.normalize())
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();

export const answerTo = (words: string, { commands, names, before }: Asked): Answer => {
  let said = ` ${plain(words)} `;
  const phrases = new Map<string, Kind>();
  const know = (kind: Kind, some = '') => {
    for (const phrase of some.split('|')) if (phrase) phrases.set(phrase, kind);
  };
  know('no', TAKE_BACK);
  const [command, other] = commands;
  // Of several things, whoever names one may want that one alone.
  if (command && !other) {
    know('filler', IT);
    know('filler', NOUNS[/^[a-z]+/.exec(command.type)![0]]);
    know('verb', VERBS[command.type]); // "yes, cancel it" may be just what was asked
  }
  for (const [kind, some] of Object.entries(PHRASES)) know(kind as Kind, some);
  if (!other) {
    for (const key of names.map(plain)) if (!phrases.has(key)) said = said.replace(` ${key} `, ' it ');
  }

  const kinds = kindsIn(said.trim(), phrases);
  if (!kinds) return null;
  if (kinds.has('no')) return 'no';
  const yes = command?.type === 'missionAbort' && MAY_MEAN_DONE.test(said) ? 'unclear' : 'yes';
  if (kinds.has('named')) return yes;
  if (before.includes('?')) return null;
  if (kinds.has('yes')) return yes;
  if (command?.type === 'missionAbort' && !kinds.has('half')) return null; // "stop!" may be for the voice that asks
  const isSlight = !commands.some(({ type }) => DESTROYS.includes(type));
  return isSlight && (kinds.has('half') || kinds.has('verb')) ? 'yes' : 'unclear';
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
