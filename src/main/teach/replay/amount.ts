/** Amounts and days, as a page and the one who typed them may each write them. */
import { HandBack } from './result.ts';

const AMOUNT = /^([^\d+]{0,4})(\d[\d.,'’\s]*)\D{0,4}$/;
const WHOLE = /^(\d+|[1-9]\d{0,2}([.,])\d{3}(\2\d{3})*)$/;
const DAY = /^(\d{1,4})([-./])(\d{1,2})\2(\d{1,4})$/;

/** "3,80" is one number, "1.234" may be two. */
const amountsIn = (text: string): number[] => {
  const [, before = '', written = ''] = AMOUNT.exec(text.trim()) ?? [];
  const digits = written.replace(/['’\s]/g, '');
  const [, whole = '', point = '', fraction = ''] = /^(.+)([.,])(\d+)$/.exec(digits) ?? [];
  const readings = [
    ...(WHOLE.test(digits) ? [digits.replace(/\D/g, '')] : []),
    ...(WHOLE.test(whole) && !whole.includes(point) ? [`${whole.replace(/\D/g, '')}.${fraction}`] : []),
  ];
  const isNegative = /(?<!\p{L})[-−]/u.test(before); // "C-1007" is a number of a customer's
  return readings.map((one) => Number(one) * (isNegative ? -1 : 1));
};

/** As year, month and day. With dots, the day comes first everywhere; "1/2/2027" is two days. */
const daysIn = (text: string): string[] => {
  const [, first = '', sign, middle = '', last = ''] = DAY.exec(text.trim()) ?? [];
  const orders = first.length > 2 ? [[first, middle, last]] : [[last, middle, first]];
  if (first.length <= 2 && sign !== '.') orders.push([last, first, middle]);
  const days = orders
    .filter(([year, month, day]) => year && Number(month) <= 12 && Number(day) <= 31)
    .map(([year = '', ...rest]) => [year.padStart(4, '20'), ...rest.map((part) => part.padStart(2, '0'))].join('-'));
  return [...new Set(days)];
};

export const isAmount = (text: string): boolean => [...daysIn(text), ...amountsIn(text)].length > 0;

/** Whether a field holds what was typed: many a page takes "3,80" for 380, and "01.02.2027" for 2 January. */
export const isSameAmount = (typed: string, held: string): boolean => {
  const [days, heldDays] = [daysIn(typed), daysIn(held)];
  // "1/2/2027" does not tell which day a page has made of "01.02.2027".
  if (days.length > 0 && heldDays.length > 0)
    return days.length < heldDays.length ? false : heldDays.some((day) => days.includes(day));
  const [amounts, heldAmounts] = [amountsIn(typed), amountsIn(held)];
  return amounts.length === 0 || heldAmounts.length === 0 || heldAmounts.some((one) => amounts.includes(one));
};

/** The same in another form, see `formOf`. A whole number stays: it may be meant as the keys of a field that counts cents. */
export const inForm = (text: string, form: string): string => {
  const [[day, otherDay], [amount, otherAmount]] = [daysIn(text), amountsIn(text)];
  const [year = '', month = '', date = ''] = day?.split('-') ?? [];
  if (day && !otherDay && form.includes('y')) return form.replace('y', year).replace('m', month).replace('d', date);
  const [, decimals] = /[.,](\d+)\D*$/.exec(text) ?? [];
  if (amount === undefined || otherAmount !== undefined || !decimals || !/^[.,]/.test(form)) return text;
  return amount.toFixed(Math.max(decimals.length, form.length - 1)).replace('.', form[0]!);
};

const signsOf = (text: string) => text.replace(/[^.,]/g, '');
/** As the field wrote it while teaching. With the same signs, it stays as it was given: "2.9" and "1.2.10" may be versions. */
export const asTaught = (text: string, form = ''): string => {
  if (!signsOf(form) || signsOf(form) !== signsOf(text)) return inForm(text, form);
  const readings = amountsIn(text).map((one) => `${one}`.replace('.', form[0]!));
  const ways = readings.map((one) => `"${one === text ? `${one}0` : one}"`); // "1.0850" is one amount
  if (ways.length < 2 || form === '.000') return text;
  throw new HandBack('refused', { message: `"${text}" may be two amounts there. Write ${ways.join(' or ')}.` });
};
