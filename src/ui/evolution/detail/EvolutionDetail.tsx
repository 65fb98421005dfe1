import { isOpen } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionAgentView, EvolutionDetailView } from '@halvek/shared/domain/evolution/views';
import { Shield, TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { BackButton, Badge, Skeleton } from '../../kit/index.ts';
import { back } from '../data/store.ts';
import { BeforeAfter } from '../compare/BeforeAfter.tsx';
import { DiffBlock } from '../compare/Diff.tsx';
import { useAgentQuery } from '../data/agentQueries.ts';
import { REASON_MAX } from '../dialogs/ReasonDialogs.tsx';
import { useText } from '../texts.ts';
import { CandidateActions } from '../version/CandidateActions.tsx';
import { useDates } from '../vocabulary/dates.ts';
import { toneColor } from '../vocabulary/styles.ts';
import { VersionStatusBadge } from '../widgets/Badges.tsx';
import { RunsProgress } from '../widgets/FitnessBar.tsx';
import { LoadError, NeedsApproval } from '../widgets/Messages.tsx';
import { Benchmark } from './Benchmark.tsx';
import { Evidence } from './Evidence.tsx';

interface Context {
  view: EvolutionAgentView;
  minExecutions: number | undefined;
}
type Props = { detail: EvolutionDetailView };

/** The story of one candidate. What a model or a card has written is drawn as plain text, never as Markdown. */
export function EvolutionDetail({ candidateId, ...context }: Context & { candidateId: string }) {
  const t = useText();
  const { data, error } = useAgentQuery(`detail:${candidateId}`, () => evu.evolution.evolutionDetail({ candidateId }));
  return (
    <div className="page relative min-w-0">
      <article className="mx-auto grid max-w-236 grid-cols-1 gap-3 px-6 pt-4 pb-6">
        <BackButton label={t('evolution.detail.back', { name: context.view.summary.name })} onClick={back} />
        {error ? <LoadError /> : data ? <Story detail={data} {...context} /> : <Skeleton className="h-96" />}
      </article>
    </div>
  );
}

function Story({ detail, view, minExecutions }: Props & Context) {
  const t = useText();
  const { day } = useDates();
  const { candidate, hypothesis, baseVersion, candidateVersion } = detail;
  return (
    <>
      <header className="row wrap">
        <span className="label">
          {t('evolution.detail.eyebrow', { from: baseVersion.label, to: candidateVersion.label })}
        </span>
        <VersionStatusBadge status={candidate.status} active={candidateVersion.id === view.lineage.activeVersionId} />
        <span className="dim ml-auto text-11">{day(candidate.createdAt)}</span>
      </header>
      <h2 className="evo-prose mb-2 text-18">“{hypothesis.problem}”</h2>
      <Sec name="why">
        <p className="evo-prose">{hypothesis.problem}</p>
      </Sec>
      <Sec name="evidence">
        <Evidence detail={detail} />
      </Sec>
      <Sec name="hypothesis">
        <Hypothesis detail={detail} />
      </Sec>
      <Sec name="changes">
        {isOpen(candidate) && <NeedsApproval categories={candidate.requiredApprovals} Icon={Shield} />}
        <DiffBlock diff={detail.diff} />
      </Sec>
      <Sec name="benchmark">
        <Benchmark detail={detail} />
      </Sec>
      <Sec name="risks">
        {hypothesis.risks.length === 0 && <p className="dim">{t('evolution.detail.noRisks')}</p>}
        {hypothesis.risks.map((risk, index) => (
          <p key={index} className="flex gap-2">
            <TriangleAlert className="icon warn mt-0.5" aria-hidden />
            <span className="evo-prose">{risk}</span>
          </p>
        ))}
      </Sec>
      <Sec name="decision">
        <Decision detail={detail} />
      </Sec>
      <Sec name="impact">
        <Impact detail={detail} view={view} minExecutions={minExecutions} />
      </Sec>
    </>
  );
}

const SECTIONS = ['why', 'evidence', 'hypothesis', 'changes', 'benchmark', 'risks', 'decision', 'impact'] as const;

function Sec({ name, children }: { name: (typeof SECTIONS)[number]; children: ReactNode }) {
  const t = useText();
  return (
    <section className="grid grid-cols-[120px_minmax(0,1fr)] items-start border-t border-line pt-4 pb-1">
      <h3 className="leading-normal">
        <span className="num accent mr-2">{SECTIONS.indexOf(name) + 1}</span>
        {t(`evolution.detail.${name}`)}
      </h3>
      <div className="grid grid-cols-1 gap-2">{children}</div>
    </section>
  );
}

function Hypothesis({ detail: { hypothesis } }: Props) {
  const t = useText();
  return (
    <>
      <blockquote className="evo-prose ink border-l-2 border-line-strong pl-3 text-13 italic">
        {hypothesis.hypothesis}
      </blockquote>
      {hypothesis.expectedImpact && (
        <p className="evo-prose">
          <strong>{t('evolution.detail.expectedImpact')}</strong>: {hypothesis.expectedImpact}
        </p>
      )}
      <div className="chips">
        {hypothesis.successMetrics.map(({ metric, direction, target }, index) => (
          <Badge key={index}>
            {t(`evolution.metric.${metric}`)} {direction === 'increase' ? '↑' : '↓'} {target}
          </Badge>
        ))}
        {hypothesis.author === 'user' && <Badge accent={toneColor('accent')}>{t('evolution.detail.byYou')}</Badge>}
      </div>
    </>
  );
}

function Decision({ detail: { decisions, candidate, candidateVersion } }: Props) {
  const t = useText();
  const { dayAndTime } = useDates();
  const [note, setNote] = useState('');
  return (
    <>
      {decisions.length === 0 && <p className="dim">{t('evolution.detail.noDecision')}</p>}
      {decisions.map(({ id, verdict, actor, at, reason }) => (
        <div key={id}>
          <strong>{t(`evolution.verdict.${verdict}`)}</strong> · {t(`evolution.actor.${actor}`)} · {dayAndTime(at)}
          {reason && <p className="evo-prose dim">“{reason}”</p>}
        </div>
      ))}
      {isOpen(candidate) && candidate.status !== 'APPROVED' && (
        <input
          className="input input-compact text-12"
          maxLength={REASON_MAX}
          placeholder={t('evolution.detail.addNote')}
          aria-label={t('evolution.detail.addNote')}
          value={note}
          onChange={({ target }) => setNote(target.value)}
        />
      )}
      {isOpen(candidate) && <CandidateActions candidate={candidate} label={candidateVersion.label} note={note} />}
    </>
  );
}

function Impact({ detail, view: { summary }, minExecutions: min }: Props & Context) {
  const t = useText();
  const { impact, candidate, baseVersion, candidateVersion } = detail;
  if (impact) {
    return (
      <BeforeAfter
        deltas={impact.deltas}
        from={{ label: baseVersion.label, runs: impact.before.sampleSize }}
        to={{ label: candidateVersion.label, runs: impact.after.sampleSize }}
      />
    );
  }
  if (candidateVersion.id === summary.activeVersion.id && min !== undefined) {
    const count = summary.executionCount;
    return <RunsProgress text={t('evolution.detail.measuring', { count, min })} count={count} min={min} />;
  }
  return (
    <p className="dim">
      {t(candidate.status === 'REJECTED' ? 'evolution.detail.notPromoted' : 'evolution.detail.noImpact')}
    </p>
  );
}
