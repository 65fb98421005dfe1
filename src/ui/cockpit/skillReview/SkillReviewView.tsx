import type { SkillReview } from '@halvek/shared/domain/skillReview';
import { CircleCheck, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Markdown, Skeleton } from '../../kit/index.ts';
import { useActiveMission } from '../../store/selectors.ts';
import { useText } from '../../texts.ts';
import { derivePhases, formatReviewDuration } from './phases.ts';
import { RecommendationCard } from './RecommendationCard.tsx';
import { Stepper } from './Stepper.tsx';

/** How the review of the project's skills goes. It only shows: the maestro does the work. */
export function SkillReviewView() {
  const t = useText();
  const mission = useActiveMission();
  if (!mission?.skillReview) return null;
  const { skillReview: review, name } = mission;
  const running = review.status === 'running';
  const steps = derivePhases(review);
  return (
    <div className="page">
      <div className="page-column page-wide review">
        <header className="row items-end">
          <div className="page-title">
            <span className="label">{t('skillReview.title')}</span>
            <h1 className="cut">{name}</h1>
          </div>
          {running && (
            <span className="label row text-accent">
              <i className="spinner" />
              {t('skillReview.running')}
            </span>
          )}
        </header>
        <Stepper steps={steps} />
        <Analysis review={review} />
        {steps[1]!.status !== 'pending' || review.recommendations.length > 0 ? (
          <Recommendations review={review} />
        ) : null}
        {(review.summary !== null || review.finishedAt !== null) && <Summary review={review} />}
      </div>
    </div>
  );
}

function Analysis({ review }: { review: SkillReview }) {
  const t = useText();
  return (
    <Part title={t('skillReview.analysisTitle')}>
      <Written
        text={review.analysis}
        running={review.status === 'running'}
        thinking={t('skillReview.analyzing')}
        none={t('skillReview.noAnalysis')}
      />
    </Part>
  );
}

function Recommendations({ review: { status, recommendations } }: { review: SkillReview }) {
  const t = useText();
  const installed = recommendations.filter((skill) => skill.status === 'installed').length;
  if (recommendations.length === 0) {
    return (
      <Part title={t('skillReview.recommendationsTitle')}>
        {status === 'running' ? (
          <ThinkingCard label={t('skillReview.searching')} />
        ) : (
          <p className="dim">{t('skillReview.noRecommendations')}</p>
        )}
      </Part>
    );
  }
  return (
    <Part
      title={t('skillReview.recommendationsTitle')}
      aside={t('skillReview.installedCount', { installed, total: recommendations.length })}
    >
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(300px,100%),1fr))] gap-2">
        {recommendations.map((skill) => (
          <RecommendationCard key={skill.id} skill={skill} />
        ))}
      </ul>
    </Part>
  );
}

function Summary({ review }: { review: SkillReview }) {
  const t = useText();
  return (
    <Part title={t('skillReview.summaryTitle')}>
      {review.finishedAt !== null && <FinalBanner review={review} />}
      <Written
        text={review.summary}
        running={review.status === 'running'}
        thinking={t('skillReview.writingSummary')}
        none={t('skillReview.noSummary')}
      />
    </Part>
  );
}

function FinalBanner({ review: { status, startedAt, finishedAt } }: { review: SkillReview }) {
  const t = useText();
  const duration = formatReviewDuration(startedAt, finishedAt ?? startedAt);
  return status === 'done' ? (
    <p className="banner rounded-6 text-online">
      <CircleCheck className="icon" />
      {t('skillReview.doneBanner', { duration })}
    </p>
  ) : (
    <p className="banner rounded-6 text-error">
      <TriangleAlert className="icon" />
      {t('skillReview.failedBanner', { duration })}
    </p>
  );
}

function Part({ title, aside, children }: { title: string; aside?: string; children: ReactNode }) {
  return (
    <section className="grid grid-cols-1 gap-2">
      <div className="row">
        <h2 className="grow">{title}</h2>
        {aside && <span className="dim">{aside}</span>}
      </div>
      {children}
    </section>
  );
}

interface WrittenProps {
  text: string | null;
  running: boolean;
  thinking: string;
  none: string;
}

/** A text of the maestro's, or what stands in its place. */
function Written({ text, running, thinking, none }: WrittenProps) {
  if (text === null) return running ? <ThinkingCard label={thinking} /> : <p className="dim">{none}</p>;
  return (
    <div className="card block p-4">
      <Markdown text={text} />
    </div>
  );
}

function ThinkingCard({ label }: { label: string }) {
  return (
    <div className="card gap-3 p-4" role="status">
      <span className="row">
        <i className="spinner accent" />
        {label}
      </span>
      {['w-3/4', 'w-1/2 [animation-delay:150ms]', 'w-2/3 [animation-delay:300ms]'].map((look) => (
        <Skeleton key={look} className={look} />
      ))}
    </div>
  );
}
