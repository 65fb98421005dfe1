import { formatTokens } from '@halvek/shared/domain/economy';
import { type Mission, shownSummary } from '@halvek/shared/domain/mission';
import { formatUsd } from '@halvek/shared/domain/pricing';
import { X } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { Badge, IconButton, RequestButton, useReturnFocus } from '../../kit/index.ts';
import { AttachmentList } from '../../cockpit/board/Evidence.tsx';
import { useApp } from '../../store/app.ts';
import { useActiveMission } from '../../store/selectors.ts';
import { useText } from '../../texts.ts';
import { BudgetBar, BudgetControl } from './Budget.tsx';
import { DeleteButton } from './DeleteButton.tsx';
import { type MissionFlags, missionFlags } from './missionFlags.ts';
import { MissionPlan } from './MissionPlan.tsx';
import { MissionUsageSection } from './MissionUsage.tsx';
import { ReopenMessage } from './ReopenMessage.tsx';

/** The mission in focus: brief, plan, cost and actions. */
export function MissionBoard() {
  const mission = useActiveMission();
  // Another mission begins afresh: no armed button, scroll position or notice of the one before.
  return mission && <Panel key={mission.id} mission={mission} />;
}

function Panel({ mission }: { mission: Mission }) {
  const t = useText();
  useReturnFocus();
  const isEstimated = useApp((state) =>
    state.panes.some(({ missionId, metrics }) => missionId === mission.id && metrics.isEstimated),
  );
  const flags = useApp(useShallow((state) => missionFlags(mission, state.boardColumns, state.boardCards, state.panes)));
  return (
    <aside className="panel mission-panel" aria-label={mission.name} data-tour="mission-board">
      <header className="panel-head">
        <h2 className="cut" title={mission.name}>
          {mission.name}
        </h2>
        <Badge accent="var(--brand-accent)">{t(`missions.mode.${mission.mode}`)}</Badge>
        <span className="grow" />
        <IconButton label={t('common.close')} onClick={() => useApp.getState().setActiveMission(null)}>
          <X className="icon" />
        </IconButton>
      </header>
      <div className="panel-body">
        <Part title={t('missions.brief')}>
          <p>{mission.brief}</p>
        </Part>
        <Part title={t('missions.plan')}>
          <MissionPlan missionId={mission.id} />
        </Part>
        <Part title={t('missions.cost')}>
          <div className="row wrap justify-between">
            <span className="money" title={isEstimated ? t('pane.costEstimated') : undefined}>
              {isEstimated && '~'}
              {formatUsd(mission.usd)}
            </span>
            <span className="num dim">
              {formatTokens(mission.inputTokens)} {t('common.in')} · {formatTokens(mission.outputTokens)}{' '}
              {t('common.out')}
            </span>
          </div>
          {mission.maxUsd !== null && <BudgetBar used={mission.usd} cap={mission.maxUsd} />}
          {flags.stoppedByBudget && <p className="warn mt-2">{t('missions.budgetExceededHint')}</p>}
          <BudgetControl mission={mission} />
        </Part>
        <MissionUsageSection mission={mission} />
        {mission.evidence.length > 0 && (
          <Part title={t('missions.evidence')}>
            <AttachmentList ownerId={mission.id} attachments={mission.evidence} />
          </Part>
        )}
        {mission.summary && (
          <Part title={t('missions.summary')}>
            <p>{shownSummary(mission.summary, t.locale)}</p>
          </Part>
        )}
      </div>
      {mission.unheard.length > 0 && <Unheard messages={mission.unheard} />}
      {flags.closeAsked && <CloseQuestion missionId={mission.id} />}
      {flags.writable && <ReopenMessage mission={mission} />}
      <Actions mission={mission} flags={flags} />
    </aside>
  );
}

function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="section">
      <h3 className="label">{title}</h3>
      {children}
    </section>
  );
}

/** What the person has written while no maestro was there. */
function Unheard({ messages }: { messages: readonly string[] }) {
  const t = useText();
  return (
    <div className="panel-foot" role="status">
      <h3 className="label">{t('missions.unheard')}</h3>
      {messages.map((text, at) => (
        <p key={at} className="cut muted" title={text}>
          {text}
        </p>
      ))}
    </div>
  );
}

function CloseQuestion({ missionId }: { missionId: string }) {
  const t = useText();
  return (
    <div className="close-question" role="status">
      <b>{t('missions.closeAsked')}</b>
      <p className="muted">{t('missions.closeKeepOpen')}</p>
      <RequestButton variant="primary" request={() => evu.mission.close(missionId)}>
        {t('missions.closeMission')}
      </RequestButton>
    </div>
  );
}

function Actions({ mission, flags }: { mission: Mission; flags: MissionFlags }) {
  const t = useText();
  const { id, status } = mission;
  const { running, resumable, openCards } = flags;
  const isDraft = status === 'draft'; // made by voice, "but don't start it yet", or the app was killed before its start
  const resume = status === 'done' ? t('missions.reopen', { count: openCards }) : t('missions.resume');
  const pauseOrGoOn = ({ detail: clicks }: MouseEvent) => {
    if (clicks > 1) return undefined; // the second of a double click would undo the first
    if (running) return evu.mission.pause(id);
    return isDraft ? evu.mission.start(id) : evu.mission.resume(id);
  };
  return (
    <footer className="panel-foot row wrap">
      {flags.closable && !flags.closeAsked && (
        <RequestButton variant="outline" request={() => evu.mission.close(id)}>
          {t('missions.closeMission')}
        </RequestButton>
      )}
      {/* One button with several faces: the keyboard's focus stays on it when it changes. */}
      {(running || resumable || isDraft) && (
        <RequestButton
          variant={running ? 'outline' : 'primary'}
          title={running ? t('missions.pauseHint') : undefined}
          request={pauseOrGoOn}
        >
          {running ? t('missions.pause') : isDraft ? t('missions.start') : resume}
        </RequestButton>
      )}
      {running && (
        <RequestButton variant="danger" title={t('missions.abortHint')} request={() => evu.mission.abort(id)}>
          {t('missions.abort')}
        </RequestButton>
      )}
      {flags.archivable && (
        <RequestButton variant="outline" request={() => evu.mission.archive(id)}>
          {t('missions.archive')}
        </RequestButton>
      )}
      <DeleteButton missionId={id} />
      <span className="dim ml-auto">{t(`missions.status.${status}`)}</span>
    </footer>
  );
}
