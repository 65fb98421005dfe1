import type { Bot } from '@halvek/shared/domain/bot/bot';
import { LayoutGrid, Plus } from 'lucide-react';
import { moveAlongList } from '../kit/arrowKeys.ts';
import { IconButton, Skeleton } from '../kit/index.ts';
import { BotAvatar, PresenceDot, useNameWithPresence } from './BotAvatar.tsx';
import { guardedNav, openBuilder, openGallery, useBots } from './store/bots.ts';
import { pickBot } from './store/threads.ts';
import { useText } from './texts.ts';

export function BotsRail({ bots, loading, onLeave }: { bots: readonly Bot[]; loading: boolean; onLeave: () => void }) {
  const t = useText();
  const isGallery = useBots((state) => state.view === 'gallery');
  const activeId = useBots((state) => state.botId);
  const go = (open: () => unknown) => () =>
    guardedNav(() => {
      onLeave();
      open();
    });
  const all = t('bots.rail.all');
  return (
    <nav className="bots-rail" aria-label={t('bots.rail.title')}>
      <div className="rail-head">
        <span className="label">{t('bots.rail.title')}</span>
        <IconButton label={t('bots.rail.new')} onClick={go(() => openBuilder('create'))}>
          <Plus className="icon" />
        </IconButton>
      </div>
      <div className="rail-list" onKeyDown={moveAlongList}>
        <button
          type="button"
          className="bot"
          title={all}
          aria-label={all}
          aria-current={isGallery || undefined}
          tabIndex={bots.some(({ id }) => id === activeId) ? -1 : 0}
          onClick={go(openGallery)}
        >
          <span className="avatar dim text-dim">
            <LayoutGrid className="icon" />
          </span>
          <span className="bot-name cut">{all}</span>
        </button>
        {loading && [1, 2, 3].map((row) => <Skeleton key={row} className="m-2 h-7" />)}
        {bots.map((bot) => (
          <Row key={bot.id} bot={bot} active={bot.id === activeId} onClick={go(() => pickBot(bot.id))} />
        ))}
      </div>
    </nav>
  );
}

function Row({ bot, active, onClick }: { bot: Bot; active: boolean; onClick: () => void }) {
  const label = useNameWithPresence(bot);
  return (
    <button
      type="button"
      className="bot"
      title={bot.name}
      aria-label={label}
      aria-current={active || undefined}
      tabIndex={active ? 0 : -1}
      onClick={onClick}
    >
      <BotAvatar bot={bot} />
      <b className="bot-name cut" title={label}>
        {bot.name}
      </b>
      <PresenceDot botId={bot.id} />
    </button>
  );
}
