import { useMemo } from 'react';
import { useLocale } from '../../texts.ts';

export type TimeFormat = (at: number) => string;

/** Day and minute, as on a card's activity and evidence. */
export const useTimeFormat = (): TimeFormat => {
  const locale = useLocale();
  return useMemo(() => {
    const twoDigits = { day: '2-digit', month: '2-digit', hour: '2-digit', minute: '2-digit' } as const;
    const format = new Intl.DateTimeFormat(locale, twoDigits);
    return (at) => format.format(at);
  }, [locale]);
};
