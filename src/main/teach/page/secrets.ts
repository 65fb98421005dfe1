import type { Prelude } from '../../web/page/pictures.ts';

/** Whether a typed value is a secret. It is judged in the page, so that only the verdict leaves it. */
export const secrets = (page: Prelude) => {
  const [SHORT_MAX, NARROW_PX, CELLS_MIN, SIGN_IN_MAX] = [2, 48, 3, 4];
  const KEY = /^(sk-|[spr]k_|gh[pos]_|github_pat_|xox[abeprs]-|AKIA|ASIA|AIza|ya29\.|glpat-|eyJ)/;
  const JWT = /^[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}$/;
  const AMOUNT = /^\d+\.\d\d?$/;
  const SENT_CODE =
    /\b(sms|verification|verificacao|authenticat\w*|autentica\w*|confirmation|confirmacao|digit code|codigo de \d digitos)\b/;
  const SEPARATORS = /[\s.\u2010-\u2015\u2212-]/g;

  const boxesIn = (root: Element) => page.all(root, 'input,textarea,[contenteditable]').filter(page.isTextEntry);
  const companyOf = (box: Element): Element[] => {
    const group =
      page.formOf(box) ??
      page.closest(box, 'fieldset,dialog,[role=group],[role=dialog],[role=alertdialog]') ??
      page.dialogOf(box);
    return group ? boxesIn(group) : [];
  };

  /** Bare text names the fields of a record to fill in. Where there is hardly another field, it may say "We sent you this". */
  const captionIn = (box: Element) => (companyOf(box).length > SIGN_IN_MAX ? page.captionOf(box) : '');

  const wordsOf = (box: Element) => page.flatten(`${page.nameOf(box)} ${page.labelText(box, page.authoredText)}`);

  /** A few digits are a code only where the page asks for one, or does not say what it asks for. */
  const asksForCode = (box: Element) => {
    if (!(box instanceof HTMLInputElement)) return false;
    const named = wordsOf(box).trim();
    // There, "Code" is a product's, and "Check digit" an account's. In the head of a column, it is looked for.
    if (page.isInTable(box) || page.closest(box, 'th,[role=columnheader]'))
      return /\b(code|codigo)\b/.test(named) && SENT_CODE.test(named);
    const words = named || page.flatten(captionIn(box));
    // Of a year, many a site has written the first half already.
    if (!words) return !(/^(19|20)$/.test(box.defaultValue) && /^(19|20)\d\d$/.test(box.value));
    return /^(the )?(code|codigo)\b|\b(digits?|digitos?|sms|verif\w*|authenticat\w*|autentica\w*|confirmation code|codigo de confirmacao)\b/.test(
      words,
    );
  };

  /** Of all the kinds of signs that sites ask for in one. Neither names nor addresses of mail and pages are so. */
  const isLikePassword = (value: string) =>
    /^\S{8,}$/.test(value) &&
    !/^(https?:|www\.|[^@]+@[^@]+\.\w+$)/i.test(value) &&
    [/[a-z]/, /[A-Z]/, /\d/, /[^\w\s.,:/+-]/].every((kind) => kind.test(value));

  const hasSecretShape = (value: string, box: Element): boolean =>
    KEY.test(value) ||
    JWT.test(value) ||
    (/^\d{3,10}$/.test(value.replace(SEPARATORS, '')) && !AMOUNT.test(value) && asksForCode(box)) ||
    (/^[\w+/=-]{16,}$/.test(value) && /[a-z]/i.test(value) && /\d/.test(value)) ||
    isLikePassword(value);

  /** Beside a new password, many a site asks what would open the account without it. */
  const answersQuestion = (box: Element) => {
    const words = page.flatten(page.nameOf(box)).trim();
    return /\?\W*$|^(your |sua )?(answer|resposta)\b/.test(words);
  };

  const isShort = (box: Element) => {
    if (!(box instanceof HTMLInputElement)) return false;
    const { width } = page.boxOf(box);
    return (box.maxLength > 0 && box.maxLength <= SHORT_MAX) || (width > 0 && width <= NARROW_PX);
  };

  /** In a table, many a mark or shift is one letter, too: but in a row or below a head of its own, such as a day. */
  const isInSplitCode = (box: Element) => {
    const isCell = (one: Element) => one instanceof HTMLInputElement && one.maxLength === 1;
    const table = page.closest(box, 'table,[role=grid]');
    const cells = isCell(box) && table ? boxesIn(table).filter(isCell) : [];
    const rows = new Set(cells.map((one) => page.closest(one, 'tr,[role=row]')));
    const headOf = (one: Element) => page.columnOf(one).replace(/(?<!\d)\d(?!\d)|[^\p{L}\d]/gu, ''); // cells are numbered
    const heads = new Set(cells.map(headOf).filter(Boolean));
    return cells.length >= CELLS_MIN && rows.size === 1 && heads.size < 2;
  };

  /** The cells of a code have no names but "Digit 1" and the like. */
  const hasOwnName = (box: Element) =>
    /\p{L}{2}/u.test(wordsOf(box)) &&
    !/\b(digits?|digitos?|codes?|codigos?|characters?|caracter(es?)?)\b/.test(wordsOf(box));
  /** In many a survey, each mark is a single letter, too: but there, a person reads what it is for. */
  const isNamedOnPage = (box: Element) => {
    const saysIt = (node: Node) => node instanceof Text && /\p{L}/u.test(node.data);
    return [...page.labelsOf(box), page.get(box, 'previousElementSibling')]
      .flatMap((one) => (one && page.visible(one) ? [one, ...page.all(one, '*')] : []))
      .some((part) => page.visible(part) && [...page.get(part, 'childNodes')].some(saysIt));
  };
  /** However the browser reads them to the blind, as "Box 1 of 6" or "First": each takes a single letter. */
  const isInRowOfLetters = (box: Element, cells: Element[]) => {
    const letters = cells.filter((cell) => (cell as HTMLInputElement).maxLength === 1);
    return letters.length >= CELLS_MIN && letters.includes(box) && !letters.every(isNamedOnPage);
  };
  /** Many a record holds such a number of the person's, and opens no account by it. */
  const isSignIn = (box: Element) =>
    page.credentialOf(box) && !/\b(cpf|ssn|social security)\b/.test(page.flatten(page.nameOf(box)));

  /** By the company that a box keeps: the cells of a split code have no names. */
  const verdictOf = (box: Element): 'credential' | 'withheld' | null => {
    const company = companyOf(box);
    // A form that asks for more than a sign-in does is one to fill in, such as a member's record.
    const isOfSignIn = company.length <= SIGN_IN_MAX || answersQuestion(box);
    if (isOfSignIn && company.some(isSignIn)) return 'credential';
    if (!isShort(box)) return null;
    if (page.isInTable(box)) return isInSplitCode(box) ? 'credential' : null;
    for (let above = page.parentOf(box), level = 0; above && level < 3; above = page.parentOf(above), level++) {
      const cells = boxesIn(above).filter(isShort);
      if (cells.some(page.credentialOf)) return 'credential';
      if (cells.length >= CELLS_MIN)
        return cells.every(hasOwnName) && !isInRowOfLetters(box, cells) ? 'withheld' : 'credential';
    }
    return 'withheld';
  };

  return {
    hasSecretShape,
    hasOwnName,
    verdictOf,
    isNamedBeside: (box: Element) => captionIn(box) !== '' || page.isInTable(box),
  };
};
