import { type BotDelegation, isUnapproved } from '@halvek/shared/domain/bot/delegation';
import { useEffect } from 'react';
import { useApp } from '../store/app.ts';
import { blockedKind } from './delegation/hops.ts';
import { announce, useBots } from './store/bots.ts';
import { currentText, type Lookup } from './texts.ts';

const nameOf = (botId: string) => useApp.getState().bots.find(({ id }) => id === botId)?.name ?? '';

const ENDINGS = {
  complete: 'bots.a11y.finished',
  canceled: 'bots.a11y.stopped',
  error: 'bots.chat.error.generic',
} as const;

const wordsFor = (delegation: BotDelegation, t: Lookup): string | undefined => {
  const names = { from: nameOf(delegation.fromBotId), to: nameOf(delegation.toBotId) };
  const blocked = blockedKind(delegation);
  if (blocked) return t('bots.a11y.blocked', { reason: t(`bots.delegation.blocked.headline.${blocked}`) });
  if (delegation.status === 'awaiting_approval') return t('bots.a11y.approval', names);
  if (delegation.status === 'working') return t('bots.a11y.delegating', names);
  if (delegation.status === 'completed') return t('bots.a11y.answered', names);
  if (isUnapproved(delegation)) return t('bots.delegation.unapproved.title', names);
  if (delegation.status === 'failed' || delegation.status === 'expired') return t('bots.a11y.failed', names);
  return undefined;
};

/** What a screen reader says of the bots' work. */
export function Announcement() {
  const announcement = useBots((state) => state.announcement);
  useEffect(() => {
    const said = new Map<string, string | undefined>();
    return evu.bots.onEvent((event) => {
      if (event.type === 'run.finished') announce(currentText()(ENDINGS[event.status], { name: nameOf(event.botId) }));
      if (!('delegation' in event)) return;
      const words = wordsFor(event.delegation, currentText());
      if (words && words !== said.get(event.delegation.id)) announce(words);
      said.set(event.delegation.id, words);
    });
  }, []);
  return (
    <p className="hidden-text" role="status" aria-live="polite">
      <span key={announcement?.id}>{announcement?.text}</span>
    </p>
  );
}
