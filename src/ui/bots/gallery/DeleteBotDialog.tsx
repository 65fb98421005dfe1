import type { Bot } from '@halvek/shared/domain/bot/bot';
import { ConfirmDialog } from '../../kit/index.ts';
import { openGallery } from '../store/bots.ts';
import { deleteBot } from '../store/roster.ts';
import { useText } from '../texts.ts';

export function DeleteBotDialog({ bot, onClose }: { bot: Bot; onClose: () => void }) {
  const t = useText();
  return (
    <ConfirmDialog
      title={t('bots.delete.title', { name: bot.name })}
      confirm={t('bots.delete.confirm')}
      cancel={t('bots.delete.cancel')}
      onConfirm={() => deleteBot(bot.id).then(openGallery)}
      onClose={onClose}
    >
      {t('bots.delete.body')}
    </ConfirmDialog>
  );
}
