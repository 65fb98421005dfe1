import { isTeachGenericConfirmTerm, type TeachTarget } from '@halvek/shared/domain/teach/step';
import { webPlainText } from '@halvek/shared/domain/web/credentialText';
import { matchesDestructiveLabel } from '../../actionSafety/terms.ts';
import { teachText } from '../text.ts';
import type { RawTeachContext } from './events.ts';

const wholeWords = (words: string, flags = '') =>
  new RegExp(`(?<![\\p{L}\\p{N}])(?:${words.split(/\s+/).join('|')})(?![\\p{L}\\p{N}])`, `u${flags}`);

/** What dialogs and forms say of an action, beside what buttons say. Without accents: the text is folded first. */
const TEACH_EXTRA_TERMS = wholeWords(`transfer(?:ir|ira|e|em|id[oa]s?|encias?|s|red|ring)? pix
  exclu(?:ir|i|a|am|id[oa]s?|sao|soes) (?:apagad|removid|cancelad|deletad|desativad|encerrad|eliminad|descartad)[oa]s?
  apagamento remocao cancelamento desativacao encerramento eliminacao irreversivel permanentemente desfeit[oa]
  deleted removed erased permanently irreversible undone
  (?:remov|exclu|apag|delet|elimin|desativ|revog|descart|desinstal)(?:a|e|ue|[aei]ndo) transfira
  anular estornar reembolsar quitar adquirir refund deleting removing erasing deletion removal
  possivel\\sdesfazer sera\\scobrad[oa] will\\sbe\\scharged (?:send|enviar)\\s(?:r\\$|[$€£])\\s?\\d+`);
/** "Confirme" and "Confirmed" are no more than "Confirm". */
const GENERIC_CONFIRM_WORDS = wholeWords('confirm(?:e|a|ar|ed|ation|ad[oa]|acao)?', 'g');
const TEACH_MONEY_NOUNS = wholeWords(`(?:pagamento payment transferencia transfer compra purchase pedido order boleto
  fatura invoice cobranca charge assinatura subscription saque withdrawal deposito deposit doacao donation recarga
  estorno reembolso refund payout)s? pix checkout (?:r\\$|[$€£])\\s?\\d+ \\d+\\s?(?:€|£|eur|euros?|reais)`);
const TANGLED = ' (+ more)';
/** Many a form saves "information", which has "format" in it, or says which format a date has and where files are dropped. */
const HARMLESS = wholeWords(
  `information(?:al)? informativ[aeo]s? inform[aá]tica transformations? presets? formats formatos?
  (?:date|time|file|image|photo|video|number|phone|export|supported|accepted|allowed|valid|invalid|this)\\sformat
  drag\\s(?:and|&|or)\\sdrop drop\\s(?:\\p{L}+\\s){0,3}(?:here|to\\s(?:upload|attach))`,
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

/** By the words of the control that is pressed, and of the question that it answers. */
export const destructiveOf = (pressed: string | undefined, context: RawTeachContext): string | null => {
  const texts = [pressed, context?.dialog, ...(context?.scope ?? [])];
  const first = (termOf: (text: string) => string | null) =>
    texts
      .values()
      .map((text) => termOf(text ?? ''))
      .find(Boolean);
  const term = first(teachStrongTerm) ?? first(teachDestructiveTerm);
  return term ? teachText(term, 60) : null;
};

/** What is ticked or chosen acts at once on many a page. A click into a field chooses nothing. */
export const destructiveChoice = (target: Pick<TeachTarget, 'role' | 'name'> | null): string | null => {
  const term = target && !['textbox', 'select'].includes(target.role) ? teachStrongTerm(target.name) : null;
  return term && teachText(term, 60);
};
