/**
 * The words by which a control or an address announces something irreversible. They lean towards refusing: a false match
 * costs one automatic step, a missed one lets the act happen. A word that only names a subject ("payment") is no term.
 * Building the tables takes some 30 ms, so this comes by `import()`.
 */
import { firstFound, foldFlatJoined, foldsForMatch, mixedScriptWord, skeleton, skeletonsForMatch } from './folding.ts';
import {
  LABEL_PAYMENT_PHRASES,
  list,
  orderAct,
  PAYMENT_PHRASES,
  paymentCoOccurrence,
  paymentWindow,
} from './payment.ts';
import { collapsedMatcher, type Matcher, spanMatcher, wordReadings } from './readings.ts';

/** Folded already. Of several that match, the first is reported. */
export const DESTRUCTIVE_TERMS =
  list(`delete, remove, erase, cancel, unsubscribe, pay, checkout, confirm, buy, purchase, order now, deactivate,
  terminate, transfer funds, transfer money, revoke, withdraw, logout, log out, sign out, signout, place order,
  place your order, close account, approve, authorize, authorise, destroy, trash, purge, discard, wipe,
  uninstall, format, reset, drop, eliminar, borrar, desinstalar, formatar, lixeira, descartar, limpar tudo,
  excluir, apagar, deletar, remover, cancelar, pagar, pague, paguem, comprar, confirmar, assinar,
  encerrar conta, desativar, transferir dinheiro, transferir fundos, revogar, sacar, fechar conta,
  finalizar pedido, aprovar, autorizar`);
export const MIXED_SCRIPT = 'mixed-script word';

const SKELETONS = [...DESTRUCTIVE_TERMS, ...PAYMENT_PHRASES].map((term) => ({ term, padded: ` ${skeleton(term)} ` }));
const wholeTermIn = (form: string) => {
  const words = ` ${form} `;
  return SKELETONS.find(({ padded }) => words.includes(padded))?.term;
};

const payingAct = (form: string) => paymentWindow(form) ?? orderAct(form);

/** Files are dropped on a field to send them, and a car is dropped off. "Drop table" deletes. */
const HARMLESS_DROPS = [
  String.raw`drag\P{L}{1,5}(?:(?:and|or|n)\P{L}{1,5})?drop`,
  String.raw`drop(?=(?:\s\S{1,20}){0,3}\s(?:here|to\s(?:upload|attach)|or\s(?:click|browse|paste|(?:choose|select)\s(?:\S{1,20}\s)?files?))\b)`,
  String.raw`(?<=\b(?:browse|upload|attach)\s(?:\S{1,20}\s){0,3}or\s)drop`,
  String.raw`(?<=\bor\s)drop(?=\s(?:\S{1,20}\s)?files?\b)`,
  String.raw`drop[\s-](?:off|down|zone)`,
];
const HARMLESS_DROP = new RegExp(String.raw`\b(?:${HARMLESS_DROPS.join('|')})\b`, 'giu');
const withoutHarmless = (text: string) => text.replace(HARMLESS_DROP, ' ');

const plainTerm: Matcher = (text) =>
  firstFound(skeletonsForMatch(text), wholeTermIn) ?? firstFound(foldsForMatch(text), payingAct);
export const matchesDestructiveTerm: Matcher = (text) => plainTerm(withoutHarmless(text));
export const matchesWordTerm: Matcher = (text) =>
  firstFound(wordReadings(text), (reading) => wholeTermIn(skeleton(reading)) ?? payingAct(reading));
export const matchesCollapsedTerm = collapsedMatcher([...DESTRUCTIVE_TERMS, ...LABEL_PAYMENT_PHRASES]);
export const matchesSpanTerm = spanMatcher(DESTRUCTIVE_TERMS);

export const matchesDestructiveLabel: Matcher = (label) => {
  const text = withoutHarmless(label);
  return (
    plainTerm(text) ??
    matchesCollapsedTerm(text) ??
    matchesWordTerm(text) ??
    matchesSpanTerm(text) ??
    (mixedScriptWord(text) && MIXED_SCRIPT)
  );
};

const GLUED_SHORT_TERMS = list(
  `paynow, buynow, paybill, payinvoice, ordernow, pagaragora, pagueagora, compraragora, compreagora`,
);
/** These stand in harmless addresses: "/reformat", "/unauthorized". */
const NOT_RUN_TOGETHER = list(`approve, authorize, authorise, revoke, withdraw, format`);
const RUN_TOGETHER_TERMS = [
  ...GLUED_SHORT_TERMS,
  ...DESTRUCTIVE_TERMS.filter((term) => /^\w{6,}$/.test(term) && !NOT_RUN_TOGETHER.includes(term)),
  ...PAYMENT_PHRASES.map((phrase) => phrase.replaceAll(' ', '')),
];
export const matchesRunTogetherTerm: Matcher = (text) =>
  firstFound(foldFlatJoined(text).split(' '), (word) => RUN_TOGETHER_TERMS.find((term) => word.includes(term)));

/** In the decoded text of an address. */
export const matchesInUrl: Matcher = (text) =>
  matchesDestructiveTerm(text) ?? paymentCoOccurrence(text) ?? matchesRunTogetherTerm(text);
