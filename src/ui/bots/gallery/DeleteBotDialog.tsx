import type { Bot } from '@halvek/shared/domain/bot/bot';
import { ConfirmDialog } from '../../kit/index.ts';
import { openGallery, useBots } from '../store/bots.ts';
import { deleteBot } from '../store/roster.ts';
import { useText } from '../texts.ts';

export function DeleteBotDialog({ bot, onClose }: { bot: Bot; onClose: () => void }) {
  const t = useText();
  const schedules = useBots((state) => state.schedules);
  const names = Object.values(schedules).flatMap(({ botId, name }) => (botId === bot.id ? name : []));
  return (
    <ConfirmDialog
      title={t('bots.delete.title', { name: bot.name })}
      confirm={t('bots.delete.confirm')}
      cancel={t('bots.delete.cancel')}
      onConfirm={() => deleteBot(bot.id).then(openGallery)}
      onClose={onClose}
    >
      <p>{t('bots.delete.body')}</p>
      {names.length > 0 && <p>{t('bots.delete.schedules', { names: names.join(', ') })}</p>}
    </ConfirmDialog>
  );
}
