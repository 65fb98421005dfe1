import type { EvolutionInsight } from '@halvek/shared/domain/evolution/candidate';
import { useState } from 'react';
import { useText } from '../texts.ts';
import { INSIGHT_ICON, toned } from '../vocabulary/styles.ts';
import { References } from '../widgets/Messages.tsx';

const SHOWN_AT_FIRST = 4;

export function Insights({ insights }: { insights: readonly EvolutionInsight[] }) {
  const t = useText();
  const [limit, setLimit] = useState(SHOWN_AT_FIRST);
  const [openId, setOpenId] = useState<string | null>(null);
  if (insights.length === 0) return null;
  const ordered = Object.keys(INSIGHT_ICON).flatMap((kind) => insights.filter((insight) => insight.kind === kind));

  return (
    <section className="evo-card grid grid-cols-1 gap-3 p-3">
      <h3>{t('evolution.insights.title')}</h3>
      {ordered.slice(0, limit).map(({ id, kind, message, evidence }) => {
        const { Icon, tone } = INSIGHT_ICON[kind];
        return (
          <div key={id} className="flex gap-2">
            <Icon className="icon mt-0.5" style={toned(tone)} aria-hidden />
            <div className="min-w-0">
              <p className="evo-prose">{message}</p>
              {evidence.length > 0 && (
                <button
                  type="button"
                  className="evo-link"
                  aria-expanded={id === openId}
                  onClick={() => setOpenId(id === openId ? null : id)}
                >
                  {t('evolution.insights.evidence', { count: evidence.length })} ›
                </button>
              )}
              {id === openId && <References references={evidence} />}
            </div>
          </div>
        );
      })}
      {insights.length > limit && (
        <button type="button" className="evo-link justify-self-start" onClick={() => setLimit(Infinity)}>
          {t('evolution.insights.showAll', { count: insights.length })}
        </button>
      )}
    </section>
  );
}
