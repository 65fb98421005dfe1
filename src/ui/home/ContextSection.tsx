import { formatTokens } from '@halvek/shared/domain/economy';
import { Layers } from 'lucide-react';
import { avgContext } from '../frame/usage/index.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { summarizeContext, usePaneUsage } from './figures.ts';
import { HomeSection, Nothing, ThinBar } from './parts.tsx';

const ORIGIN_ORDER = ['maestro', 'executor'] as const;

export function ContextSection() {
  const t = useText();
  const { byOrigin, heaviestLive } = summarizeContext(usePaneUsage());
  const limit = useApp((state) => state.settings?.paneContextLimit ?? null);
  const origins = ORIGIN_ORDER.filter((origin) => byOrigin[origin].requests > 0);
  return (
    <HomeSection icon={Layers} title={t('home.context.title')} hint={origins.length > 0 && t('home.context.hint')}>
      {origins.length === 0 && <Nothing>{t('home.context.empty')}</Nothing>}
      <div className="grid gap-2 empty:hidden sm:grid-cols-2">
        {origins.map((origin) => {
          const bucket = byOrigin[origin];
          const average = avgContext(bucket);
          const isOver = limit !== null && average > limit;
          return (
            <div key={origin} className="card gap-1.5">
              <div className="row justify-between">
                <h3>{t(`home.context.origin.${origin}`)}</h3>
                <span className="dim text-11">{t('home.context.requests', { count: bucket.requests })}</span>
              </div>
              <p className="dim">
                <span className={`num mr-1 text-18 ${isOver ? 'warn' : 'ink'}`}>{formatTokens(average)}</span>{' '}
                {t('home.context.perRequest')}
              </p>
              {limit !== null && (
                <ThinBar
                  share={Math.max(2, Math.min(100, (average / limit) * 100))}
                  color={isOver ? 'var(--color-warn)' : 'var(--accent)'}
                />
              )}
              <p className="faint text-11">{t('home.context.peak', { value: formatTokens(bucket.peak) })}</p>
            </div>
          );
        })}
      </div>
      {heaviestLive > 0 && (
        <p className="dim text-11">{t('home.context.live', { value: formatTokens(heaviestLive) })}</p>
      )}
    </HomeSection>
  );
}
