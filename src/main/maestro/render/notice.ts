/** Lines of our own in a CLI's output: notices for the pane, and usage that the CLI doesn't print. */
import type { MaestroUsage } from '../contract.ts';
import { type JsonObject, textOf } from '../../common/jsonFields.ts';
import { NEWLINE, paint } from './palette.ts';

export const NOTICE = 'evu.notice';
export const USAGE = 'evu.usage';

export type NoticeLevel = 'info' | 'warn' | 'error';

const toLine = (event: object) => `${JSON.stringify(event)}\n`;

export const noticeLine = (level: NoticeLevel, text: string): string => toLine({ type: NOTICE, level, text });

/** Without usage: from now on, the usage lines count for this process, and not what the CLI itself tells. */
export const usageLine = (usage: MaestroUsage | null): string => {
  if (!usage) return toLine({ type: USAGE, bound: true });
  const { input, output, cacheRead, cacheWrite, model, isFast } = usage;
  return toLine({ type: USAGE, usage: { input, output, cacheRead, cacheWrite, model, isFast } });
};

export const renderNotice = ({ level, text }: JsonObject): string =>
  `${paint(level === 'error' ? 'red' : 'amber', `▸ ${textOf(text) ?? ''}`)}${NEWLINE}`;
