import type { Bot } from '@halvek/shared/domain/bot/bot';
import { CalendarClock, ChevronDown, Ellipsis, Eraser, Pencil, Waypoints } from 'lucide-react';
import { Button, IconButton, MenuButton, MenuItem } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { BotAvatar, PresenceDot, useNameWithPresence } from '../BotAvatar.tsx';
import { openInspector } from '../delegation/actions.ts';
import { askablePeers } from '../profile.ts';
import { closeInspector, openBuilder, openGallery, openSchedules, useBots } from '../store/bots.ts';
import { pickBot } from '../store/threads.ts';
import { useText } from '../texts.ts';

export const toggleInspector = (): void =>
  useBots.getState().inspectorRunId ? closeInspector() : openInspector('latest');

export function ChatHead({ bot, narrow, onClear }: { bot: Bot; narrow: boolean; onClear: () => void }) {
  const t = useText();
  const bots = useApp((state) => state.bots);
  const isInspecting = useBots((state) => state.inspectorRunId !== null);
  const peers = askablePeers(bot, bots);
  const inspect = t(isInspecting ? 'bots.inspector.hide' : 'bots.inspector.show');
  return (
    <header className="chat-head">
      {narrow ? (
        <BotSwitcher bots={bots} active={bot} />
      ) : (
        <>
          <BotAvatar bot={bot} />
          <h2 className="cut" title={bot.name}>
            {bot.name}
          </h2>
        </>
      )}
      <span className="row dim chat-peers">
        {t(peers.length > 0 ? 'bots.chat.canAsk' : 'bots.chat.worksAlone')}
        {peers.slice(0, 4).map((peer) => (
          <span key={peer.id} className="flex" title={peer.name}>
            <BotAvatar bot={peer} size={20} />
          </span>
        ))}
      </span>
      <span className="grow" />
      <Button aria-pressed={isInspecting} aria-label={inspect} title={`${inspect} (Alt+I)`} onClick={toggleInspector}>
        <Waypoints className={`icon ${isInspecting ? 'accent' : ''}`} />
        <span className="chat-word">{t('bots.inspector.title')}</span>
      </Button>
      <Button
        aria-label={t('bots.schedules.open')}
        title={t('bots.schedules.open')}
        onClick={() => openSchedules(bot.id)}
      >
        <CalendarClock className="icon" />
        <span className="chat-word">{t('bots.schedules.open')}</span>
      </Button>
      <IconButton label={t('bots.card.edit', { name: bot.name })} onClick={() => openBuilder('edit', bot.id)}>
        <Pencil className="icon" />
      </IconButton>
      <MenuButton
        label={t('bots.card.menu', { name: bot.name })}
        icon={<Ellipsis className="icon" />}
        menuClassName="w-52"
      >
        <MenuItem onClick={onClear}>
          <Eraser className="icon" />
          {t('bots.chat.clear')}
        </MenuItem>
      </MenuButton>
    </header>
  );
}

/** In place of the rail, where there is no room for it. */
function BotSwitcher({ bots, active }: { bots: readonly Bot[]; active: Bot }) {
  const t = useText();
  const face = (
    <>
      <BotAvatar bot={active} />
      <h2 className="cut max-w-40">{active.name}</h2>
      <ChevronDown className="icon icon-12" />
    </>
  );
  return (
    <MenuButton
      label={t('bots.switcher.label')}
      icon={face}
      className="flex h-9 w-auto gap-2 px-1"
      menuClassName="right-auto left-0 w-60"
    >
      <MenuItem onClick={openGallery}>{t('bots.rail.all')}</MenuItem>
      {bots.map((bot) => (
        <BotItem key={bot.id} bot={bot} checked={bot.id === active.id} />
      ))}
    </MenuButton>
  );
}

function BotItem({ bot, checked }: { bot: Bot; checked: boolean }) {
  const label = useNameWithPresence(bot);
  return (
    <MenuItem checked={checked} title={label} aria-label={label} onClick={() => pickBot(bot.id)}>
      <BotAvatar bot={bot} size={20} />
      <span className="cut grow">{bot.name}</span>
      <PresenceDot botId={bot.id} />
    </MenuItem>
  );
}
