import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { ReactNode } from 'react';
import { Badge } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { BotAvatar, PresenceDot } from '../BotAvatar.tsx';
import { askablePeers, botRole, botSpecialty, helpingBotId, presenceDot } from '../profile.ts';
import { useBots } from '../store/bots.ts';
import { useBot } from '../store/roster.ts';
import { useText } from '../texts.ts';

interface BotCardProps {
  bot: Bot;
  /** A press anywhere on the card. Without it, the card is only a picture of the bot. */
  onOpen?: () => unknown;
  /** The card's buttons, in its corner. */
  children?: ReactNode;
}

export function BotCard({ bot, onOpen, children }: BotCardProps) {
  const t = useText();
  const count = useApp((state) => askablePeers(bot, state.bots).length);
  const specialty = botSpecialty(bot);
  return (
    <article className={`card bot-card ${onOpen ? 'bot-card-live' : ''}`}>
      <header className="row">
        <BotAvatar bot={bot} size={40} />
        <h2 className="cut grow" title={bot.name}>
          {onOpen ? (
            <button
              type="button"
              className="bot-card-open"
              aria-label={t('bots.card.chat', { name: bot.name })}
              onClick={onOpen}
            >
              {bot.name}
            </button>
          ) : (
            bot.name || '…'
          )}
        </h2>
        {children && <div className="relative flex self-start">{children}</div>}
      </header>
      {/* Above the button that covers the card, so that a cut text gets its tooltip. */}
      <p
        className={`line-clamp-2 self-start wrap-anywhere ${specialty ? '' : 'dim'} ${onOpen ? 'relative cursor-pointer' : ''}`}
        onClick={onOpen}
      >
        {specialty || (!onOpen && t('bots.builder.preview.empty'))}
      </p>
      <footer className="row wrap dim text-11">
        <RoleBadge role={botRole(bot)} />
        {count > 0 && t('bots.card.canAsk', { count })}
        {onOpen && <BotBusy botId={bot.id} />}
      </footer>
    </article>
  );
}

export function RoleBadge({ role }: { role: ReturnType<typeof botRole> }) {
  const t = useText();
  return (
    role && <Badge accent={role === 'coordinator' ? 'var(--brand-accent)' : undefined}>{t(`bots.card.${role}`)}</Badge>
  );
}

function BotBusy({ botId }: { botId: string }) {
  const t = useText();
  const record = useBots((state) => state.presence[botId]);
  const helped = useBot(helpingBotId(record));
  if (!presenceDot(record)) return null;
  const words =
    record?.presence === 'error'
      ? t('bots.delegation.status.failed')
      : helped
        ? t('bots.card.helping', { name: helped.name })
        : t('bots.card.busy');
  return (
    <span className="row ml-auto gap-1.5">
      <PresenceDot botId={botId} />
      <span className="cut" title={words}>
        {words}
      </span>
    </span>
  );
}
