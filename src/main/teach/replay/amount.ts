const AMOUNT = /^\D{0,4}(\d+(?:[.,'\s]\d{3})*)([.,]\d+)?\D{0,4}$/;

const partsOf = (text: string) => {
  const [, whole, fraction = ''] = AMOUNT.exec(text.trim()) ?? [];
  if (whole === undefined) return null;
  const digits = (part: string) => part.replace(/\D/g, '').replace(/^0+/, '');
  return { whole: digits(whole), all: digits(whole + fraction).replace(/0+$/, ''), hasFraction: fraction !== '' };
};

/** Whether a field has made another amount of what was typed: many a page takes "1.234,5" for 1.23. */
export const isOtherAmount = (typed: string, held: string): boolean => {
  const [meant, taken] = [partsOf(typed), partsOf(held)];
  if (!meant || !taken) return false;
  const hasMoved = meant.hasFraction && taken.hasFraction && meant.whole !== taken.whole;
  return hasMoved || !taken.all.includes(meant.all);
};
