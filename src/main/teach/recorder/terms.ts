import { isTeachGenericConfirmTerm, type TeachTarget } from '@halvek/shared/domain/teach/step';
import { webPlainText } from '@halvek/shared/domain/web/credentialText';
import { matchesDestructiveLabel } from '../../actionSafety/terms.ts';
import { teachText } from '../text.ts';
import type { RawTeachContext } from './events.ts';

const wholeWords = (words: string, flags = '') =>
  new RegExp(`(?<![\\p{L}\\p{N}])(?:${words.split(/\s+/).join('|')})(?![\\p{L}\\p{N}])`, `u${flags}`);

const SUM =
  '(?:(?:[a-z]{0,3}\\p{Sc}|eur|usd|gbp|brl)\\s?\\d+|\\d[\\d.,]*\\s?(?:\\p{Sc}|eur|usd|gbp|brl|euros?|reais|dollars?|dolares))';

/** What dialogs and forms say of an action, beside what buttons say. Without accents: the text is folded first. */
const TEACH_EXTRA_TERMS = wholeWords(`transfer(?:ir|ira|e|em|id[oa]s?|encias?|s|red|ring)? pix
  exclu(?:ir|i|a|am|id[oa]s?|sao|soes) (?:apagad|removid|cancelad|deletad|desativad|encerrad|eliminad|descartad)[oa]s?
  apagamento remocao cancelamento desativacao encerramento eliminacao irreversivel permanentemente desfeit[oa]
  deleted removed erased permanently irreversible undone
  (?:remov|exclu|apag|delet|elimin|desativ|revog|descart|desinstal)(?:a|e|ue|[aei]ndo) transfira
  anular estornar reembolsar quitar adquirir refund deleting removing erasing deletion removal
  possivel\\sdesfazer sera\\scobrad[oa] will\\sbe\\scharged (?:send|enviar)\\s${SUM}`);
/** "Confirme" and "Confirmed" are no more than "Confirm". */
const GENERIC_CONFIRM_WORDS = wholeWords('confirm(?:e|a|ar|ed|ation|ad[oa]|acao)?', 'g');
const TEACH_MONEY_NOUNS = wholeWords(`(?:pagamento payment transferencia transfer compra purchase pedido order boleto
  fatura invoice cobranca charge assinatura subscription saque withdrawal deposito deposit doacao donation recarga
  estorno reembolso refund payout)s? pix checkout ${SUM}`);
const SUMS = wholeWords(SUM);
/** So begins what is written on a button that moves money. Elsewhere, most of these say something else. */
const PAYING_VERB =
  /^\P{L}*(?:charge|hire|rent|lease|invest|deposit|sell|bid|bet|top[- ]up|send money|add funds|renew subscription|enviar dinheiro|liberar pagamento|adicionar (?:saldo|fundos)|renovar assinatura|cobrar|contratar|contrate|alugar|investir|depositar|vender)(?!\p{L})(?!\P{L}+(?:date|code|type|history)(?!\p{L}))/u;
/** With a sum above it, such an answer pays that sum. A bare "Send" also sends a letter about it. */
const ANSWER =
  /^(?!\P{L}*(?:send|submit|enviar)\P{L}*$)(?:\P{L}*(?:ok|okay|yes|sim|si|confirm\p{L}*|continu(?:e|ar)|proceed|prosseguir|finish|finalizar|concluir|accept|aceit(?:ar|o)|agree|concordo|send|submit|enviar|and|e|i|book(?:ing)?|reserv(?:e|ation|ar?))(?!\p{L}))+\P{L}*$/u;
/** Moves no money: the sum is that of the invoice. "Archive 9 photos (€5)?" has a price. */
const FREE_QUESTION = new RegExp(
  `^(?:archive|arquivar) (?:(?:the|this|an?|[ao]|est[ae]) )?(?:invoice|bill|receipt|order|fatura|recibo|boleto|pedido)(?: \\S*\\d)? \\(${SUM}[\\d.,]*\\)\\?$`,
  'u',
);
const TANGLED = ' (+ more)';
/** Many a form saves "information", which has "format" in it, or says which format a date has. */
const HARMLESS = wholeWords(
  `information(?:al)? informativ[aeo]s? inform[aá]tica transformations? presets? formats formatos?
  (?:date|time|file|image|photo|video|number|phone|export|supported|accepted|allowed|valid|invalid|this)\\sformat`,
  'gi',
);

export const teachDestructiveTerm = (text: string): string | null => {
  const words = text.replace(HARMLESS, ' ');
  return words.trim()
    ? (matchesDestructiveLabel(words) ?? TEACH_EXTRA_TERMS.exec(webPlainText(words))?.[0] ?? null)
    : null;
};

/** A destructive term that is more than "Confirm". */
export const teachStrongTerm = (text: string): string | null => {
  const term = teachDestructiveTerm(text);
  if (!isTeachGenericConfirmTerm(term)) return term;
  const plain = webPlainText(text);
  const rest = plain.replace(GENERIC_CONFIRM_WORDS, ' ');
  const other = teachDestructiveTerm(rest);
  if (other) return isTeachGenericConfirmTerm(other) ? term + TANGLED : other;
  return rest === plain ? term + TANGLED : (TEACH_MONEY_NOUNS.exec(rest)?.[0] ?? null);
};

/** The term by which a press on a button moves money, though none of its words alone says so. */
export const payingTerm = (pressed: string, question: readonly string[]): string | null => {
  const label = webPlainText(pressed);
  const verb = PAYING_VERB.exec(label)?.[0];
  if (verb || !ANSWER.test(label)) return verb ?? null;
  // Together, as the sign of a currency can stand in a line of its own.
  const lines = question.map(webPlainText).filter((line) => !FREE_QUESTION.test(line.trim()));
  return SUMS.exec([label, ...lines].join(' '))?.[0] ?? null;
};

/** By the words of the control that is pressed, and of the question that it answers. */
export const destructiveOf = (
  pressed = '',
  context: RawTeachContext = null,
  { mayPay = true } = {}, // not for a link, as "Rent" leads to what is for rent
): string | null => {
  const around = [context?.dialog ?? '', ...(context?.scope ?? [])];
  const texts = [pressed, ...around];
  const first = (termOf: (text: string) => string | null) => texts.values().map(termOf).find(Boolean);
  const term = first(teachStrongTerm) ?? (mayPay ? payingTerm(pressed, around) : null) ?? first(teachDestructiveTerm);
  return term ? teachText(term, 60) : null;
};

/** What is ticked or chosen acts at once on many a page. A click into a field chooses nothing. */
export const destructiveChoice = (target: Pick<TeachTarget, 'role' | 'name'> | null): string | null => {
  const term = target && !['textbox', 'select'].includes(target.role) ? teachStrongTerm(target.name) : null;
  return term && teachText(term, 60);
};
