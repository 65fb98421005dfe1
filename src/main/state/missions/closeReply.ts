/** Whether the user's words say that the mission may be closed, and hold no wish, doubt or question beside that. */
import { BOM, GOOD, isInDoubt, joined, plainWords, readReply } from '../../common/consent.ts';

const VERBS =
  'encerrar|encerra|encerre|fechar|fecha|feche|finalizar|finaliza|finalize|concluir|conclua|close|finish|end|wrap up';
const MISSION =
  'it|it up|it out|mission|the mission|this mission|isso|tudo|ela|essa|ai|por aqui|missao|a missao|essa missao|esta missao';
const CLOSE = `${VERBS}|${joined(VERBS, MISSION)}|close this|close this one|wrap it up`;

const LOOKS =
  'looks|it looks|that looks|this looks|everything looks|it all looks|it s|it s all|that s|it is|this is|everything is|everything s|all|very|really';
const FICOU = 'ficou|ficou muito|ficou tudo|esta|esta tudo|ta|ta tudo|tudo|muito';
/** Of finished work. Elsewhere, "yes, it works" answers something else, and "show" is an order. */
const REMARKS = [
  `${joined(LOOKS, `${GOOD}|fine`)}|${joined(GOOD, 'work|job')}|well done|looks good to me|looks fine to me|lgtm|love it|i love it|i like it`,
  `show|show de bola|isso ai|de boa|fechou|por aqui|${joined(FICOU, `${BOM}|show|certo|ok|pronto`)}|${joined(BOM, 'trabalho')}|parabens|gostei|adorei`,
  'it works|everything works|good to go|nothing else|mais nada|i m happy|i m happy with it|i m good|i m done|no more changes|that s all|that s it|all done|done|we re done|terminamos|we re good|we re all set|all set|all good here|that s everything|assim|assim mesmo|funcionou|e isso|e so isso|era isso',
  // To "Anything else, or may I close it?"
  'no that s all|no nothing else|no you can|no you may|no go ahead and|nao mais nada|nao e so isso',
].join('|');

/** Right after being asked whether to close it, that is an answer. */
const DONE = joined('we re done|we are done|all done|done|terminamos|acabamos', 'here|por aqui');

const SPEAKS_OF_CLOSING = /\b(?:clos|finish|end\b|wrap|encerr|fech|finali[sz]|conclu)/;
const HAS_CHOICE = /\b(?:or|ou|continu\w*)\b/;

export interface CloseQuestion {
  /** As it was asked. */
  text: string;
  /** What the user was told or asked after it. */
  since: string;
}

const questionsIn = (text: string) =>
  text
    .split(/(?<=\n|[.!?](?!\w))/) // not within a web address
    .filter((sentence) => sentence.endsWith('?'))
    .map(plainWords);

/**
 * "Yes" may be meant for what was asked since. And "go ahead" closes only what was asked to be closed: where the choice
 * was to close or to go on, or nobody knows any more, the work may be meant.
 */
export const isCloseConfirmation = (text: string, { text: asked, since }: CloseQuestion = { text: '', since: '' }) => {
  const said = !isInDoubt(text) && readReply(plainWords(text), { close: CLOSE, remark: REMARKS, may: DONE });
  if (!said || said.has('no')) return false;
  if (said.has('close')) return true;
  if (questionsIn(since).some((question) => !SPEAKS_OF_CLOSING.test(question))) return false;
  const questions = questionsIn(asked);
  const isPlain =
    questions.length === 1 && SPEAKS_OF_CLOSING.test(questions[0]!) && !HAS_CHOICE.test(plainWords(asked));
  if (isPlain && (said.has('may') || said.has('goOn'))) return true;
  return !said.has('goOn') && (said.has('confirm') || said.has('yes') || said.has('surely'));
};
