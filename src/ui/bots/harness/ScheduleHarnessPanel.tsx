import { BOT_HARNESS_MAX_FACTS, type BotHarness } from '@halvek/shared/domain/bot/harness';
import { Brain } from 'lucide-react';
import { useState } from 'react';
import { Button, Centered, ConfirmDialog, Problem, useAction } from '../../kit/index.ts';
import { forgetDraftsOf } from '../../store/drafts.ts';
import { NotLoaded, type PanelProps, SwitchStrip, ViewHead } from '../schedules/pieces.tsx';
import { useText } from '../texts.ts';
import { AddFact, FactDetails } from './facts.tsx';
import { HarnessMindMap } from './HarnessMindMap.tsx';
import { HarnessTimeline } from './HarnessTimeline.tsx';
import { useHarness } from './useHarness.ts';

/** What the runs of a schedule have learned. */
export function ScheduleHarnessPanel({ bot, schedule: { id, name }, onBack }: PanelProps) {
  const t = useText();
  const { data: harness, error, reload, change } = useHarness(id);
  const { busy, run, ...action } = useAction();
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [confirmClear, setConfirmClear] = useState(false);
  const place = `${bot.id} ${id}`;
  const apply = (answer: Promise<BotHarness>) => run(() => answer.then(change));
  const selected = harness?.facts.find((fact) => fact.id === selectedId);
  return (
    <>
      <ViewHead
        back={t('bots.harness.back')}
        onBack={onBack}
        icon={<Brain className="icon dim" />}
        title={t('bots.harness.title', { name })}
      />
      <div className="page grid grid-cols-[minmax(0,1fr)] content-start gap-6 px-6 py-4">
        <p className="dim">{t('bots.harness.subtitle', { name: bot.name })}</p>
        {!harness ? (
          <NotLoaded
            loading={t('bots.harness.loading')}
            failure={error && t('bots.harness.loadError')}
            onRetry={reload}
          />
        ) : (
          <>
            <SwitchStrip
              label={t('bots.harness.enabled.label')}
              hint={t(harness.enabled ? 'bots.harness.enabled.on' : 'bots.harness.enabled.off')}
              checked={harness.enabled}
              disabled={busy}
              onChange={(enabled) => void apply(evu.bots.harnessSetEnabled(id, enabled))}
            >
              <span className="num dim">
                {t('bots.harness.count', { count: harness.facts.length, max: BOT_HARNESS_MAX_FACTS })}
              </span>
              <Button
                variant="outline"
                disabled={busy || harness.facts.length + harness.runs.length === 0}
                onClick={() => setConfirmClear(true)}
              >
                {t('bots.harness.clear.action')}
              </Button>
            </SwitchStrip>
            {/* The details stay in sight for as long as the map does. */}
            <div className="grid grid-cols-[minmax(0,1fr)]">
              {harness.facts.length === 0 ? (
                <Centered
                  icon={<Brain className="icon" />}
                  title={t('bots.harness.empty.title')}
                  hint={t('bots.harness.empty.body')}
                />
              ) : (
                <HarnessMindMap
                  rootLabel={name}
                  facts={harness.facts}
                  selectedId={selectedId}
                  onSelect={setSelectedId}
                />
              )}
              {selected && (
                <FactDetails
                  key={selected.id}
                  place={`${place} facts ${selected.id}`}
                  fact={selected}
                  busy={busy}
                  onSave={(patch) => apply(evu.bots.harnessFactUpdate(id, selected.id, patch))}
                  onDelete={async () => {
                    if (await apply(evu.bots.harnessFactDelete(id, selected.id))) forgetDraftsOf(selected.id);
                  }}
                  onClose={() => setSelectedId(null)}
                />
              )}
            </div>
            <AddFact
              place={`${place} new fact`}
              busy={busy}
              full={harness.facts.length >= BOT_HARNESS_MAX_FACTS}
              onAdd={(kind, text) => apply(evu.bots.harnessFactCreate({ scheduleId: id, kind, text }))}
            />
            <HarnessTimeline runs={harness.runs} />
            <LastInjected text={harness.lastInjected} />
          </>
        )}
      </div>
      {harness && <Problem className="panel-problem">{action.error ?? error?.message}</Problem>}
      {confirmClear && (
        <ConfirmDialog
          title={t('bots.harness.clear.title')}
          confirm={t('bots.harness.clear.confirm')}
          cancel={t('bots.harness.clear.cancel')}
          onConfirm={async () => {
            change(await evu.bots.harnessClear(id));
            forgetDraftsOf(`${id} facts`);
          }}
          onClose={() => setConfirmClear(false)}
        >
          {t('bots.harness.clear.body')}
        </ConfirmDialog>
      )}
    </>
  );
}

function LastInjected({ text }: { text: string | null }) {
  const t = useText();
  return (
    <details>
      <summary className="ink">{t('bots.harness.injected.title')}</summary>
      <p className="field-hint my-2">{t('bots.harness.injected.hint')}</p>
      {text ? (
        <pre className="card raw-text max-h-80 overflow-auto" tabIndex={0}>
          {text}
        </pre>
      ) : (
        <p className="dim">{t('bots.harness.injected.none')}</p>
      )}
    </details>
  );
}
