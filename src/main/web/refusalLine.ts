import { webRefusalLeaf } from '@halvek/shared/domain/web/refusal';
import { leaf } from '@halvek/shared/texts/bundles';
import { interpolate } from '@halvek/shared/texts/interpolate';
import type { Locale } from '@halvek/shared/texts/locale';

/** The person can mend these on the screen of the accounts. */
const FIXABLE =
  /^web\/(actions-not-allowed|grant-required|grant-denied|account-limit|account-revoked|session-expired)$/;

/** What a scripted bot says when a web tool refuses, so that it never looks as if it had used the web. */
export const webRefusalLine = (refusal: {
  tool: string;
  code: string;
  locale: Locale;
  maxAccounts: number;
}): string => {
  const { tool, code, locale, maxAccounts } = refusal;
  const text = (...path: string[]) => leaf(locale, ['webSessions', ...path]);
  const why = interpolate(text('error', webRefusalLeaf(code))!, { count: maxAccounts });
  const where = FIXABLE.test(code) ? ` ${interpolate(text('botRefusal', 'where')!, { screen: text('title') })}` : '';
  const action = text('botRefusal', 'action', tool) ?? text('botRefusal', 'action', 'generic');
  return interpolate(text('botRefusal', 'line')!, { action, reason: why + where });
};
