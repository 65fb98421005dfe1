import type { Bot } from '@halvek/shared/domain/bot/bot';
import { BackButton } from '../../kit/index.ts';
import { openBotChat } from '../store/threads.ts';
import { useText } from '../texts.ts';

/** What a bot does by itself, every so often. */
export function BotSchedules({ bot }: { bot: Bot; narrow: boolean }) {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <BackButton onClick={() => void openBotChat(bot.id)} />
        <header className="page-title">
          <h1>{t('bots.schedules.title')}</h1>
        </header>
      </div>
    </div>
  );
}
