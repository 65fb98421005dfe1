/** What the board says about columns, cards and events. */
import {
  type BotJourneyEntitySummary,
  type BotJourneyEvent,
  type BotJourneyPlaybook,
  BotJourneyStatus,
} from '@halvek/shared/domain/bot/journey';
import { type JourneyChange, readChanges } from '@halvek/shared/domain/bot/journeyChange';
import { fmtDate } from '../../kit/index.ts';
import { relativeParts } from '../../kit/relativeTime.ts';
import { splitWait } from '../schedules/interval.ts';
import type { Lookup } from '../texts.ts';
import type { JourneyColumn } from './columns.ts';

export const stageName = (playbook: BotJourneyPlaybook | null, stageId: string): string =>
  playbook?.stages.find(({ id }) => id === stageId)?.name ?? stageId;

export const columnName = (t: Lookup, column: JourneyColumn): string =>
  column.kind === 'stage' ? column.stage.name : t(`bots.journey.status.${column.status}`);

export const waitLabel = (t: Lookup, minutes: number): string => {
  const { value, unit } = splitWait(minutes);
  return t(`bots.journey.wait.${unit}`, { count: value });
};

export const dueText = (t: Lookup, { status, due, readyAt }: BotJourneyEntitySummary, now: number): string | null => {
  if (status !== 'active' || (!due && readyAt === null)) return null;
  const { key, count, future } = relativeParts(readyAt ?? now, now);
  return due || key === 'now' || !future
    ? t('bots.journey.board.dueNow')
    : t(`bots.journey.board.nextIn.${key}`, { count });
};

export const visibleFields = (playbook: BotJourneyPlaybook, { fields }: BotJourneyEntitySummary) =>
  playbook.fields.map((field) => ({ ...field, value: fields[field.key]?.trim() })).filter(({ value }) => value);

const PLAIN_CHANGES = {
  pauseTaken: 'pauseTakenOver',
  label: 'labelEdited',
  notes: 'notesEdited',
  notBeforeCleared: 'notBeforeCleared',
} as const;

/** A change that the app wrote down, in the person's language. Anything else is shown as it stands. */
export const eventText = (
  t: Lookup,
  { type, text }: Pick<BotJourneyEvent, 'type' | 'text'>,
  playbook: BotJourneyPlaybook | null,
): string => {
  if (type !== 'status' && type !== 'edited') return text;
  const line = (change: JourneyChange): string | null => {
    switch (change.kind) {
      case 'stage':
      case 'stageRemoved':
        return t(`bots.journey.change.${change.kind}`, {
          from: stageName(playbook, change.from),
          to: stageName(playbook, change.to),
        });
      case 'status':
      case 'botStatus': {
        const [from, to] = [change.from, change.to].map((word) => BotJourneyStatus.safeParse(word).data);
        if (!from || !to || (change.kind === 'botStatus' && type !== 'status')) return null;
        return t('bots.journey.change.status', {
          from: t(`bots.journey.status.${from}`),
          to: t(`bots.journey.status.${to}`),
        });
      }
      case 'notBefore':
        return t('bots.journey.change.notBefore', { at: fmtDate(change.at, t.locale) });
      case 'postponed':
        return t('bots.journey.change.nothingBefore', { at: fmtDate(change.at, t.locale) });
      case 'fields':
        return t('bots.journey.change.fieldsEdited', { fields: change.keys.join(', ') });
      default:
        return t(`bots.journey.change.${PLAIN_CHANGES[change.kind]}`);
    }
  };
  const lines = readChanges(text).map((change) => (typeof change === 'string' ? null : line(change)));
  return lines.includes(null) ? text : lines.join('; ');
};
