/**
 * What people say when they agree or refuse, in English and Portuguese, for all who ask them something. A reply is read
 * only as a whole: whoever says one word more may also wish, doubt or wait.
 */

export type Agreement =
  /** In so many words. */
  | 'confirm'
  | 'yes'
  /** As good as yes, but people say these while they think, too. */
  | 'surely'
  /** Of what was asked: "Posso fechar?" "Pode". */
  | 'may'
  /** With what was asked, or with the work. */
  | 'goOn'
  /** "I hear you", and often yes. */
  | 'half';
type ReplyPart = Agreement | 'no' | 'remark' | 'filler';

export const COURTESIES =
  'please|now|right now|for me|thanks|thank you|por favor|agora|agora mesmo|pra mim|para mim|obrigado|obrigada';

/** Each of the beginnings before each of the ends. */
export const joined = (beginnings: string, ends: string): string =>
  beginnings
    .split('|')
    .flatMap((beginning) => ends.split('|').map((end) => `${beginning} ${end}`.trim()))
    .join('|');

export const GOOD = 'good|great|perfect|excellent|awesome|fantastic|amazing|wonderful|brilliant|nice|lovely|beautiful';
export const BOM =
  'bom|boa|otimo|otima|perfeito|perfeita|excelente|lindo|linda|maravilhoso|maravilhosa|maravilha|legal|massa|top';

/** Whoever was asked again repeats their answer, and says so. By itself, this is none: it may have been no. */
const REPEATED = [
  joined('i|i already|i just|i ve|i ve already|as i|like i', 'said|said so|said that|said it|told you'),
  joined('that s what i|that is what i|it s what i', 'said|meant'),
  joined('eu|ja|eu ja|como|como eu|como ja|como eu ja', 'disse|disse que|falei|falei que|te disse|te falei'),
  joined('e o que eu|foi o que eu|e isso que eu|foi isso que eu', 'disse|falei|quis dizer'),
].join('|');

/** What has several meanings stands where the weakest of them belongs. */
const PHRASES: Record<ReplyPart, string> = {
  confirm: 'confirm|confirmed|i confirm|confirma|confirmo|confirmar|confirmado',
  yes: `yes|yep|yup|sim|agreed|i agree|approved|concordo|aprovado|works for me|that works|that works for me|fine by me|fine with me|${joined('sounds|that sounds', `${GOOD}|fine`)}`,
  surely:
    'sure|sure thing|yeah|ya|by all means|i m sure|i am sure|of course|absolutely|definitely|certainly|exactly|that s right|that s correct|i confirmed|i already confirmed|i ve already confirmed|claro|claro que sim|com certeza|tenho certeza|isso mesmo|e isso mesmo|exato|exatamente|ja confirmei',
  may: 'pode|podem|voce pode|you can|you may|do it|do that|please do|please do it|please do that|faz isso|faca isso',
  goOn: 'go ahead|go for it|manda ver|manda bala|vai em frente|vai fundo',
  half: 'ok|okay|blz|alright|all right|right|fine|no problem|no worries|certo|beleza|isso|ta|ta bom|esta bem|tudo bem|pode ser|sem problema|sem problemas',
  no: 'no|nope|not|not now|not yet|don t|dont|do not|never mind|leave it|wait|hold on|later|nao|agora nao|ainda nao|espera|espere|depois|ja ja|deixa|deixa pra la',
  remark: `${GOOD}|${BOM}`,
  filler: `${COURTESIES}|${REPEATED}|already|ja|pls|plz|thx|thanks a lot|thank you very much|thank you so much|valeu|vlw|muito obrigado|muito obrigada|for now|yeah right|por mim|go ahead and|feel free to|let s|we can|podemos|vamos|just|and|then|e|entao|i mean|quer dizer|uh|er|hm|oh|ah|ne`,
};

const phrasesOf = <Part extends string>(lists: Partial<Record<Part, string>>) =>
  Object.entries<string | undefined>(lists).flatMap(([part, list]) =>
    (list?.split('|') ?? []).map((phrase) => [phrase, part as Part] as const),
  );
const COMMON = phrasesOf(PHRASES);
const MOST_WORDS = 6;

/** Without accents, capitals and punctuation. Letters of any script count: what is not understood must not get lost. */
export const plainWords = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();

/** Whether it asks back, shows a doubt, breaks off ("yes, and…"), or quotes what somebody else has said. */
export const isInDoubt = (text: string): boolean =>
  /^\s*["'“”‘«>]|[?？]|[👎🤔❌🚫⛔🛑✋🙅]|(?<![\p{L}\p{M}])(?:and(?: then)?|just|i mean|e)[^\p{L}\p{M}\p{N}]*$/iu.test(
    text,
  );

/**
 * The kinds of phrases that a reply consists of; null when anything in it is unknown. `own` holds what else can be said
 * to the question at hand, and goes before the common phrases.
 */
export const readReply = <Own extends string = never>(
  plain: string,
  own: Partial<Record<Own | ReplyPart, string>> = {},
): Set<Own | ReplyPart> | null => {
  const phrases = new Map<string, Own | ReplyPart>([...COMMON, ...phrasesOf(own)]);
  const words = plain.split(' ');
  phrases.delete(''); // of an empty list
  const parts = new Set<Own | ReplyPart>();
  for (let at = 0; at < words.length;) {
    let length = MOST_WORDS;
    while (length > 0 && !phrases.has(words.slice(at, at + length).join(' '))) length--;
    if (length === 0) return null;
    parts.add(phrases.get(words.slice(at, at + length).join(' '))!);
    at += length;
  }
  return parts;
};
