import type { Bot } from '@halvek/shared/domain/bot/bot';
import { CalendarClock, Plus } from 'lucide-react';
import { useState } from 'react';
import { Button, Centered, ConfirmDialog, useTicker } from '../../kit/index.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { ScheduleHarnessPanel } from '../harness/ScheduleHarnessPanel.tsx';
import { ScheduleJourneyPanel } from '../journey/ScheduleJourneyPanel.tsx';
import { removeSchedule, useBots } from '../store/bots.ts';
import { loadSchedules } from '../store/roster.ts';
import { openBotChat } from '../store/threads.ts';
import { useText } from '../texts.ts';
import { NotLoaded, ViewHead } from './pieces.tsx';
import { ScheduleDialog } from './ScheduleDialog.tsx';
import { type ScheduleAction, ScheduleRow } from './ScheduleRow.tsx';

/** What a bot does by itself, every so often. */
export function BotSchedules({ bot, narrow }: { bot: Bot; narrow: boolean }) {
  const t = useText();
  const all = useBots((state) => state.schedules);
  const loadState = useBots((state) => state.schedulesState);
  const [open, setOpen] = useState<{ what: ScheduleAction | 'create'; id?: string } | null>(null);
  const schedules = Object.values(all)
    .filter(({ botId }) => botId === bot.id)
    .toSorted((a, b) => a.createdAt - b.createdAt);
  const chosen = schedules.find(({ id }) => id === open?.id);
  const close = () => setOpen(null);
  const now = useTicker(5000, !chosen);

  if (chosen && open?.what === 'harness') return <ScheduleHarnessPanel bot={bot} schedule={chosen} onBack={close} />;
  if (chosen && open?.what === 'journey') return <ScheduleJourneyPanel bot={bot} schedule={chosen} onBack={close} />;
  return (
    <>
      <ViewHead
        back={t('bots.schedules.back')}
        onBack={() => void openBotChat(bot.id)}
        icon={!narrow && <BotAvatar bot={bot} />}
        title={`${bot.name} · ${t('bots.schedules.title')}`}
      >
        <Button variant="primary" className="ml-auto" onClick={() => setOpen({ what: 'create' })}>
          <Plus className="icon" />
          {t('bots.schedules.new')}
        </Button>
      </ViewHead>
      <div className="page">
        <div className="page-column grid grid-cols-[minmax(0,1fr)] gap-4">
          <p className="dim">{t('bots.schedules.subtitle', { name: bot.name })}</p>
          {schedules.length > 0 ? (
            <ul className="grid gap-2" aria-label={t('bots.schedules.a11y.list', { name: bot.name })}>
              {schedules.map((schedule) => (
                <ScheduleRow
                  key={schedule.id}
                  schedule={schedule}
                  now={now}
                  onOpen={(what) => setOpen({ what, id: schedule.id })}
                />
              ))}
            </ul>
          ) : loadState === 'ready' ? (
            <Centered
              icon={<CalendarClock className="icon" />}
              title={t('bots.schedules.empty.title')}
              hint={t('bots.schedules.empty.body')}
            />
          ) : (
            <NotLoaded
              loading={t('bots.schedules.loading')}
              failure={loadState === 'error' ? t('bots.schedules.loadError') : null}
              onRetry={() => void loadSchedules()}
            />
          )}
        </div>
      </div>
      {(open?.what === 'create' || (chosen && open?.what === 'edit')) && (
        <ScheduleDialog botId={bot.id} schedule={chosen} onClose={close} />
      )}
      {chosen && open?.what === 'delete' && (
        <ConfirmDialog
          title={t('bots.schedules.delete.title', { name: chosen.name })}
          confirm={t('bots.schedules.delete.confirm')}
          cancel={t('bots.schedules.delete.cancel')}
          onConfirm={async () => {
            await evu.bots.scheduleDelete(chosen.id);
            removeSchedule(chosen.id);
          }}
          onClose={close}
        >
          {t('bots.schedules.delete.body')}
        </ConfirmDialog>
      )}
    </>
  );
}
