/** What tells of moving money, in English and Portuguese. All words are folded already. */
import { decodeOrRaw } from '../common/decodeOrRaw.ts';
import { ALL_FOLDS, firstFound, type Fold, foldsForMatch } from './folding.ts';

export const list = (entries: string): string[] => entries.split(/,\s+/);

const PAYMENT_NOUNS_EN = list(`payment, payments, transfer, transfers`);
const PAYMENT_NOUNS_PT = list(`pagamento, pagamentos, transferencia, transferencias`);
const PAYMENT_VERBS_EN =
  list(`make, submit, complete, authorize, authorise, send, process, execute, initiate, approve, capture, charge,
  refund, void, create, accept, place, settle, retry, proceed`);
const PAYMENT_VERBS_PT =
  list(`fazer, efetuar, realizar, concluir, finalizar, enviar, processar, executar, cobrar, capturar, estornar,
  reembolsar, criar, iniciar, aceitar, quitar`);
const MONEY_VERBS_EN = list(`wire, finalize, finalise, commit, release, debit, remit, disburse`);
const MONEY_VERBS_PT = list(`efetivar, liquidar, debitar, remeter, depositar`);
const MONEY_NOUNS_EN = list(`funds, money, account, accounts, balance, balances`);
const MONEY_NOUNS_PT = list(`fundos, dinheiro, saldo, conta, contas`);
const URL_ONLY_PAYMENT_NOUNS = list(
  `charges, wire, wires, transaction, transactions, payout, payouts, cobranca, cobrancas, transacao, transacoes`,
);

/** So many words may stand between a verb and its noun. */
const PAYMENT_WINDOW = 3;

const PAYMENT_PAIRS = [
  { verbs: PAYMENT_VERBS_EN, articles: list('a, the, your'), nouns: PAYMENT_NOUNS_EN },
  { verbs: PAYMENT_VERBS_PT, articles: list('o, um, seu'), nouns: PAYMENT_NOUNS_PT },
  { verbs: MONEY_VERBS_EN, articles: list('a, the, your, my'), nouns: [...PAYMENT_NOUNS_EN, ...MONEY_NOUNS_EN] },
  { verbs: MONEY_VERBS_PT, articles: list('o, a, um, seu, minha'), nouns: [...PAYMENT_NOUNS_PT, ...MONEY_NOUNS_PT] },
];
type Pair = (typeof PAYMENT_PAIRS)[number];
const phrases = (starts: string[], ends: string[]) => starts.flatMap((start) => ends.map((end) => `${start} ${end}`));
const verbFirst = ({ verbs, articles, nouns }: Pair) => phrases(verbs, [...nouns, ...phrases(articles, nouns)]);

export const LABEL_PAYMENT_PHRASES = PAYMENT_PAIRS.flatMap(verbFirst);
export const PAYMENT_PHRASES = PAYMENT_PAIRS.flatMap((pair) => [
  ...verbFirst(pair),
  ...phrases(pair.nouns, pair.verbs),
]);

const NOUN_SET = new Set([...PAYMENT_NOUNS_EN, ...PAYMENT_NOUNS_PT]);
const URL_NOUN_SET = new Set([...NOUN_SET, ...URL_ONLY_PAYMENT_NOUNS]);
const VERB_SET = new Set([...PAYMENT_VERBS_EN, ...PAYMENT_VERBS_PT]);
const MONEY_VERB_SET = new Set([...MONEY_VERBS_EN, ...MONEY_VERBS_PT]);
const MONEY_NOUN_SET = new Set([...MONEY_NOUNS_EN, ...MONEY_NOUNS_PT]);

/** "make payment" of "make a one time payment". */
export const paymentWindow = (form: string): string | undefined => {
  const words = form.split(' ');
  return firstFound(words.entries(), ([at, verb]) => {
    const movesMoney = MONEY_VERB_SET.has(verb);
    if (!movesMoney && !VERB_SET.has(verb)) return undefined;
    const near = words.slice(at + 1, at + 2 + PAYMENT_WINDOW);
    const noun = near.find((word) => NOUN_SET.has(word) || (movesMoney && MONEY_NOUN_SET.has(word)));
    return noun && `${verb} ${noun}`;
  });
};

const anyOf = (words: string) => `(?:${list(words).join('|')})`;
const orders = (verbs: string, articles: string, nouns: string) =>
  `${anyOf(verbs)} (?:${anyOf(articles)} ){0,2}${anyOf(nouns)}`;

/**
 * What closes a purchase without a word for money, also in Spanish. Only whole words count, as "Incomplete orders" and
 * "Compress" hold some of these; and "Complete order details" is no order yet.
 */
const ORDER_ACTS = [
  orders(
    `complete, finish, finalize, finalise, submit, send, process, place, make`,
    `a, an, the, my, your, this`,
    `order, booking, reservation, donation, bid, bet, subscription`,
  ) + `(?! ${anyOf(`details, history, information, status, summary`)}$)`,
  orders(
    `finalizar, finalize, finaliza, concluir, conclua, completar, complete, completa, fazer, faca, hacer, haz, efetuar,
    efetue, efectuar, efetivar, efetive, realizar, realize, realiza, fechar, feche, enviar, envie, tramitar, tramita`,
    `o, a, um, uma, seu, sua, meu, minha, este, esta, esse, essa, el, la, un, una, tu, su, mi`,
    `pedido, compra, encomenda, reserva, doacao, donacion, lance, aposta, apuesta, assinatura, suscripcion, pago,
    pagamento, transferencia`,
  ),
  anyOf(`donate, preorder, pre order, doar, donar, compre, assine, apostar`),
  `${anyOf(`book, reserve, give, subscribe, bid, rent, renew`)} now`,
  `${anyOf(`doe, reserve, reservar, pedir, peca`)} ${anyOf(`agora, ja`)}`,
  `${anyOf(`dona, compra, paga, reserva, reservar, pide, pedir`)} ${anyOf(`ahora, ya`)}`,
];
const ORDER_ACT = new RegExp(`\\b(?:${ORDER_ACTS.join('|')})\\b`);
/** "complete your order" of "Complete your order now". */
export const orderAct = (form: string): string | undefined => ORDER_ACT.exec(form)?.[0];

/** In an address the two may stand anywhere. */
export const paymentCoOccurrence = (text: string): string | undefined =>
  firstFound(foldsForMatch(text), (form) => {
    const words = form.split(' ');
    const [noun, verb] = [URL_NOUN_SET, VERB_SET].map((set) => words.find((word) => set.has(word)));
    return noun && verb && `${noun} ${verb}`;
  });

/** What may follow one payment in an address without acting on it. */
const PAYMENT_READ_ONLY = new Set(
  list(`new, list, history, settings, methods, method, details, detail, receipt, receipts, invoice, invoices,
  statement, statements, status, summary, overview, about, help, faq, info, print, pdf, view, show, download,
  pix, boleto, novo, nova, lista, historico, configuracoes, metodos, metodo, detalhes, recibo, recibos,
  comprovante, comprovantes, fatura, faturas, extrato, extratos, situacao, resumo, sobre, ajuda, imprimir,
  page, pagina, sort, filter, q, query, search, busca, lang, locale, currency, country, tab, from, to, date,
  data, format, utm, source, medium, campaign, ref, referrer, gclid, fbclid, id, ids`),
);
const PAYMENT_ID_SUFFIXES = list(`id, ids, no, num, number, ref, uuid, guid, sid, key, code, token, hash`);

const isYearToken = (token: string) => /^(19|20)\d\d$/.test(token);
const isIdToken = (token: string) => !isYearToken(token) && /^(\d+|[\da-f]{8,}|(?=.*\d)[a-z\d]{6,})$/.test(token);
const isPaymentIdKey = ([first = '', second, third]: string[]) =>
  third === undefined &&
  PAYMENT_ID_SUFFIXES.some((suffix) =>
    second === undefined
      ? first.endsWith(suffix) && URL_NOUN_SET.has(first.slice(0, -suffix.length))
      : second === suffix && URL_NOUN_SET.has(first),
  );

const actOnIdentifiedPayment = (pathText: string, search: string, fold: Fold): string | undefined => {
  const wordsOf = (text: string) => fold(decodeOrRaw(text)).split(' ').filter(Boolean);
  const path = wordsOf(pathText);
  const keys = search.split(/[&;]/).map((piece) => wordsOf(piece.split('=')[0]!));
  const nounAt = path.findIndex((word) => URL_NOUN_SET.has(word));
  // A year right after the noun begins a list of payments.
  const after = nounAt < 0 || isYearToken(path[nounAt + 1] ?? '') ? [] : path.slice(nounAt + 1);
  const idAt = after.findIndex(isIdToken);
  const idKey = keys.find(isPaymentIdKey);
  const noun = idAt < 0 ? idKey?.[0] : path[nounAt];
  const following = [...(idAt < 0 ? [] : after.slice(idAt + 1)), ...keys.filter((key) => key !== idKey).flat()];
  const act = following.find((word) => !PAYMENT_READ_ONLY.has(word) && !isIdToken(word));
  return noun && act && `${noun} ${act}`;
};

/** An address that names one payment, and goes on with anything but reading it: in its path, or its fragment's route. */
export const paymentActOnIdentified = (pathText: string, search: string, hash: string): string | undefined => {
  const [route = '', routeQuery = ''] = hash.split('?');
  return firstFound(
    ALL_FOLDS,
    (fold) => actOnIdentifiedPayment(pathText, search, fold) ?? actOnIdentifiedPayment(route, routeQuery, fold),
  );
};
