import { ago } from '@halvek/shared/ago';
import { useLocale } from '../../texts.ts';
import { NONE } from './format.ts';

const DAY = { month: 'short', day: 'numeric' } as const;
const TIME = { hour: '2-digit', minute: '2-digit' } as const;
const MONTH_MS = 30 * 86_400_000;

const formats = new Map<string, Intl.DateTimeFormat>();
/** Making a format takes a hundred times as long as using it, and a timeline has hundreds of rows. */
const writer = (locale: string, options: Intl.DateTimeFormatOptions) => (at: number) => {
  const key = locale + Object.keys(options).join();
  if (!formats.has(key)) formats.set(key, new Intl.DateTimeFormat(locale, options));
  return formats.get(key)!.format(at);
};

/** Nothing draws a relative time again by itself: it is as fresh as the view around it. */
export const useDates = () => {
  const locale = useLocale();
  const day = writer(locale, DAY);
  return {
    day,
    time: writer(locale, TIME),
    dayAndTime: writer(locale, { ...DAY, ...TIME }),
    relative: (at: number | null): string =>
      at === null ? NONE : Math.abs(at - Date.now()) < MONTH_MS ? ago(at, Date.now(), locale) : day(at),
  };
};
