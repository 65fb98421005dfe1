import type { SkillRecommendation, SkillRecommendationStatus } from '@halvek/shared/domain/skillReview';
import { ShieldAlert, SquareTerminal } from 'lucide-react';
import { Badge, Markdown } from '../../kit/index.ts';
import { useText } from '../../texts.ts';

type ByStatus = Readonly<Record<SkillRecommendationStatus, string>>;

const STATUS_ACCENT: ByStatus = {
  proposed: 'var(--color-idle)',
  installing: 'var(--brand-accent)',
  installed: 'var(--color-online)',
  failed: 'var(--color-error)',
  skipped: 'var(--color-faint)',
};
const CARD_BORDER: ByStatus = {
  proposed: 'border-line',
  installing: 'border-accent/50',
  installed: 'border-online/30',
  failed: 'border-error/40',
  skipped: 'border-line',
};

/** A skill that the maestro found for the project, and what became of it. */
export function RecommendationCard({ skill }: { skill: SkillRecommendation }) {
  const t = useText();
  const { name, status, origin, reason, hasScripts, warnings, error } = skill;
  return (
    // A skipped card is half transparent: only the brightest text stays legible.
    <li
      className={`card content-start ${CARD_BORDER[status]} ${status === 'skipped' ? 'opacity-55 **:text-ink!' : ''}`}
    >
      <div className="row">
        <h3 className="cut grow text-13" title={name}>
          {name}
        </h3>
        <Badge accent={STATUS_ACCENT[status]} className="uppercase">
          {status === 'installing' && <i className="spinner size-2.5" />}
          {t(`skillReview.status.${status}`)}
        </Badge>
      </div>
      <p className="cut mono faint" title={origin}>
        {origin}
      </p>
      <div className="min-w-0">
        <Markdown text={reason} />
      </div>
      {(hasScripts || warnings.length > 0) && (
        <div className="row wrap gap-1.5">
          {hasScripts && (
            <Badge accent="var(--color-warn)" title={t('skillReview.hasScriptsHint')}>
              <SquareTerminal className="icon" />
              {t('skillReview.hasScripts')}
            </Badge>
          )}
          {warnings.map((warning) => (
            <Badge
              key={warning}
              accent="var(--color-error)"
              title={`${t('skillReview.warningHint')}: ${warning}`}
              className="max-w-full"
            >
              <ShieldAlert className="icon" />
              <span className="cut">{warning}</span>
            </Badge>
          ))}
        </div>
      )}
      {status === 'failed' && error && <p className="banner banner-error rounded-6 wrap-anywhere">{error}</p>}
    </li>
  );
}
