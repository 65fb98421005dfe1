import type { BotJourneyEntityPatch, BotJourneyEntitySummary } from '@halvek/shared/domain/bot/journey';
import { Columns3, Route } from 'lucide-react';
import { useCallback, useMemo, useState } from 'react';
import { Button, ConfirmDialog, Problem, useAction } from '../../kit/index.ts';
import { forgetDraftsOf } from '../../store/drafts.ts';
import { NotLoaded, type PanelProps, SwitchStrip, ViewHead } from '../schedules/pieces.tsx';
import { useText } from '../texts.ts';
import { type JourneyColumn, moveTargetPatch } from './columns.ts';
import { Filters } from './Filters.tsx';
import { JourneyBoard } from './JourneyBoard.tsx';
import { JourneyEntityDetails } from './JourneyEntityDetails.tsx';
import { JourneyPlaybookEditor } from './JourneyPlaybookEditor.tsx';
import { columnName } from './labels.ts';
import { NO_FILTERS, useJourney } from './useJourney.ts';

const NO_CARDS: never[] = [];

/** The board that a schedule's runs work through. Each change is followed by a push, which loads it anew. */
export function ScheduleJourneyPanel({ bot, schedule: { id, name }, onBack }: PanelProps) {
  const t = useText();
  const [filters, setFilters] = useState(NO_FILTERS);
  const [openId, setOpenId] = useState<string | null>(null);
  const [dialog, setDialog] = useState<'columns' | 'clear' | null>(null);
  const [reopen, setReopen] = useState<{ entity: BotJourneyEntitySummary; column: JourneyColumn } | null>(null);
  const { view, list, card } = useJourney(id, filters, openId);
  const { busy, error, run, clearError } = useAction();
  const journey = view.data;
  const isOn = !journey?.disabledByUser; // before the first columns, too: the bot may make them
  const place = `${bot.id} ${id}`;
  const opened = card.data?.id === openId ? card.data : null;
  // The same object for as long as it says the same, or every reload would draw all cards.
  const playbookText = JSON.stringify(journey?.playbook ?? null);
  const playbook = useMemo(() => JSON.parse(playbookText) as NonNullable<typeof journey>['playbook'], [playbookText]);

  const update = useCallback(
    (entityId: string, patch: BotJourneyEntityPatch) => evu.bots.journeyEntityUpdate(id, entityId, patch),
    [id],
  );
  const onMove = useCallback(
    (entity: BotJourneyEntitySummary, column: JourneyColumn) => {
      if (entity.status === 'opted_out') setReopen({ entity, column });
      else void run(() => update(entity.id, moveTargetPatch(entity, column)!));
    },
    [run, update],
  );
  const onOpen = useCallback(
    (entityId: string) => {
      clearError();
      setOpenId(entityId);
    },
    [clearError],
  );

  return (
    <>
      <ViewHead
        back={t('bots.journey.back')}
        onBack={onBack}
        icon={<Route className="icon dim" />}
        title={t('bots.journey.title', { name })}
      >
        <span className="cut dim chat-word flex-1">{t('bots.journey.subtitle', { name: bot.name })}</span>
      </ViewHead>
      {!journey ? (
        <NotLoaded
          loading={t('bots.journey.loading')}
          failure={view.error && t('bots.journey.loadError')}
          onRetry={() => [view, list].forEach(({ reload }) => reload())}
        />
      ) : (
        <>
          <div className="grid gap-2 px-4 py-3">
            <SwitchStrip
              label={t('bots.journey.enabled.label')}
              hint={t(isOn ? 'bots.journey.enabled.on' : 'bots.journey.enabled.off')}
              checked={isOn}
              disabled={busy}
              onChange={(enabled) => void run(() => evu.bots.journeySetEnabled(id, enabled).then(view.change))}
            >
              <span className="num dim">{t('bots.journey.count', { count: journey.entityCount })}</span>
              <span className={`num ${journey.counts.due > 0 ? 'accent' : 'dim'}`}>
                {t('bots.journey.board.due', { count: journey.counts.due })}
              </span>
            </SwitchStrip>
            <div className="row wrap">
              {playbook && <Filters filters={filters} onChange={setFilters} />}
              <span className="grow" />
              {playbook && (
                <Button variant="outline" disabled={busy} onClick={() => setDialog('columns')}>
                  {t('bots.journey.playbook.edit')}
                </Button>
              )}
              <Button
                disabled={busy || journey.entityCount + journey.suppressedCount === 0}
                onClick={() => setDialog('clear')}
              >
                {t('bots.journey.clear.action')}
              </Button>
            </div>
          </div>
          <div className="kanban border-t border-line">
            {playbook ? (
              <JourneyBoard
                entities={list.data?.entities ?? NO_CARDS}
                {...{ playbook, openId, busy, onOpen, onMove }}
              />
            ) : (
              <EmptyBoard enabled={isOn} onCreate={() => setDialog('columns')} />
            )}
            {opened && (
              <JourneyEntityDetails
                key={opened.id}
                place={`${place} cards ${opened.id}`}
                entity={opened}
                playbook={playbook}
                busy={busy}
                onSave={(patch) => run(() => update(opened.id, patch).then(card.change))}
                onDelete={async () => {
                  await evu.bots.journeyEntityDelete(id, opened.id);
                  forgetDraftsOf(opened.id);
                  setOpenId(null);
                }}
                onClose={() => setOpenId(null)}
              />
            )}
          </div>
          <Problem className="panel-problem">{error ?? (view.error ?? list.error)?.message}</Problem>
          <p className="hidden-text" role="status">
            {filters.query.trim() &&
              t('bots.journey.board.filtered', { count: list.data?.total ?? 0, all: journey.entityCount })}
          </p>
          {dialog === 'columns' && (
            <JourneyPlaybookEditor
              key={playbook?.updatedAt}
              place={`${place} columns`}
              journey={journey}
              onSave={(input) => evu.bots.journeyPlaybookSet(id, input).then(view.change)}
              onClose={() => setDialog(null)}
            />
          )}
          {dialog === 'clear' && (
            <ClearDialog
              optOuts={journey.suppressedCount}
              onConfirm={async (keepOptOuts) => {
                view.change(await evu.bots.journeyClear(id, keepOptOuts));
                forgetDraftsOf(`${id} cards`);
                setOpenId(null);
                setFilters(NO_FILTERS);
              }}
              onClose={() => setDialog(null)}
            />
          )}
        </>
      )}
      {reopen && (
        <ConfirmDialog
          title={t('bots.journey.reopen.title')}
          confirm={t('bots.journey.reopen.confirm')}
          cancel={t('bots.journey.reopen.cancel')}
          onConfirm={() => update(reopen.entity.id, moveTargetPatch(reopen.entity, reopen.column)!)}
          onClose={() => setReopen(null)}
        >
          {t('bots.journey.reopen.body', { name: reopen.entity.label, target: columnName(t, reopen.column) })}
        </ConfirmDialog>
      )}
    </>
  );
}

function EmptyBoard({ enabled, onCreate }: { enabled: boolean; onCreate: () => void }) {
  const t = useText();
  return (
    <div className="empty grow">
      <Columns3 className="icon" />
      <b>{t('bots.journey.empty.title')}</b>
      <p>{t('bots.journey.empty.body')}</p>
      {!enabled && <p className="warn">{t('bots.journey.empty.off')}</p>}
      <Button variant="primary" onClick={onCreate}>
        {t('bots.journey.empty.create')}
      </Button>
    </div>
  );
}

interface ClearDialogProps {
  optOuts: number;
  onConfirm: (keepOptOuts: boolean) => Promise<void>;
  onClose: () => void;
}

function ClearDialog({ optOuts, onConfirm, onClose }: ClearDialogProps) {
  const t = useText();
  const [keep, setKeep] = useState(true);
  return (
    <ConfirmDialog
      title={t('bots.journey.clear.title')}
      confirm={t('bots.journey.clear.confirm')}
      cancel={t('bots.journey.clear.cancel')}
      onConfirm={() => onConfirm(keep)}
      onClose={onClose}
    >
      <p>{t('bots.journey.clear.body')}</p>
      <label className="row ink mt-3">
        <input type="checkbox" checked={keep} onChange={({ target }) => setKeep(target.checked)} />
        {t('bots.journey.clear.keepOptOuts')}
      </label>
      <p className="field-hint mt-1">{t('bots.journey.clear.keepHint', { count: optOuts })}</p>
    </ConfirmDialog>
  );
}
