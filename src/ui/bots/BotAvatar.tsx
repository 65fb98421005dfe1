import type { Bot } from '@halvek/shared/domain/bot/bot';
import { own } from '@halvek/shared/values';
import {
  Bot as Robot,
  Briefcase,
  CalendarDays,
  Compass,
  Globe,
  Mail,
  Plane,
  Search,
  Sparkles,
  Users,
} from 'lucide-react';
import { createElement } from 'react';
import { Avatar, StatusDot } from '../kit/index.ts';
import { presenceDot } from './profile.ts';
import { useBots } from './store/bots.ts';
import { useIsWaiting } from './store/waits.ts';
import { useText } from './texts.ts';

/** In the picker's order. */
export const GLYPHS = {
  bot: Robot,
  plane: Plane,
  compass: Compass,
  briefcase: Briefcase,
  globe: Globe,
  sparkles: Sparkles,
  users: Users,
  calendar: CalendarDays,
  mail: Mail,
  search: Search,
};

export const glyphIcon = (id: string) => own(GLYPHS, id) ?? Robot;

interface BotAvatarProps {
  /** Without a bot, as after its deletion, the avatar shows the robot. */
  bot?: Bot | undefined;
  glyph?: string;
  size?: number;
  ring?: boolean;
}

export function BotAvatar({ bot, glyph = bot?.avatar.glyph ?? 'bot', size = 28, ring = false }: BotAvatarProps) {
  return (
    <Avatar size={size} ring={ring}>
      {createElement(glyphIcon(glyph), { size: Math.round(size * 0.55), strokeWidth: 1.75 })}
    </Avatar>
  );
}

const usePresence = (botId: string) => {
  const presence = useBots((state) => presenceDot(state.presence[botId]));
  const isHeldUp = useIsWaiting(({ botIds }) => botIds.includes(botId));
  return isHeldUp ? 'waiting_for_input' : presence;
};

/** The bot's name, with the word for what its dot shows. */
export const useNameWithPresence = ({ id, name }: Bot): string => {
  const t = useText();
  const status = usePresence(id);
  return status ? `${name}: ${t(`pane.status.${status}`)}` : name;
};

/** Shows nothing while the bot is idle. */
export function PresenceDot({ botId }: { botId: string }) {
  const t = useText();
  const status = usePresence(botId);
  return status && <StatusDot status={status} title={t(`pane.status.${status}`)} />;
}
