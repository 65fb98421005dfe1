import { defaultWebSessionGuards, WEB_ERROR_CODES, type WebSessionGuards } from '@halvek/shared/domain/web/guards';
import { WebSessionError } from '../core/errors.ts';

const ON_WORDS = ['', 'on', '1', 'true', 'yes', 'enabled'];
const OFF_WORDS = ['off', '0', 'false', 'no', 'disabled'];

/** The limits, with the switch `EVU_WEB_SESSIONS`. Another word fails: whoever wrote it may have meant "off". */
export const webSessionGuardsFromEnv = (environment: NodeJS.ProcessEnv = process.env): WebSessionGuards => {
  const value = (environment.EVU_WEB_SESSIONS ?? '').trim();
  const word = value.toLowerCase();
  if (ON_WORDS.includes(word)) return defaultWebSessionGuards();
  if (OFF_WORDS.includes(word)) return { ...defaultWebSessionGuards(), enabled: false };
  throw new WebSessionError(
    WEB_ERROR_CODES.UNAVAILABLE,
    `EVU_WEB_SESSIONS="${value}" is not a switch. Use "off" to disable web sessions, or unset it.`,
  );
};
