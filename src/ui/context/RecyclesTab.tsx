import type { ContextRecycle } from '@halvek/shared/domain/contextEngine/knowledge';
import { RefreshCw } from 'lucide-react';
import { Badge, useQuery } from '../kit/index.ts';
import { Entries, LongText, Records, type Scope } from './parts.tsx';
import { useText } from './texts.ts';

const OUTCOME_COLOR = { restarted: 'var(--color-online)', refused: 'var(--color-error)', paused: 'var(--color-warn)' };

export function RecyclesTab({ workspaceId, missionId }: Scope) {
  const t = useText();
  const loaded = useQuery(`recycles:${workspaceId}:${missionId}`, () =>
    evu.contextEngine.recycles({ workspaceId, missionId, limit: 100 }),
  );
  const details = ({ briefText }: ContextRecycle) => (
    <>
      <p className="label">{t('contextEngine.recycles.briefLabel')}</p>
      <LongText text={briefText || '—'} />
    </>
  );
  return (
    <Records {...loaded} icon={RefreshCw} empty={t('contextEngine.recycles.empty')}>
      {(recycles) => (
        <Entries
          entries={recycles.toSorted((a, b) => b.at - a.at)}
          head={(one) => <Head {...one} />}
          details={details}
        />
      )}
    </Records>
  );
}

function Head({ at, outcome, contextTokens, limit, reason, briefTokens }: ContextRecycle) {
  const t = useText();
  return (
    <>
      <span className="num ink">{new Date(at).toLocaleString(t.locale)}</span>
      <Badge className="uppercase" accent={OUTCOME_COLOR[outcome]}>
        {t(`contextEngine.recycles.outcome.${outcome}`)}
      </Badge>
      <span className="num">
        {contextTokens} / {limit}
      </span>
      <span className="cut grow dim" title={reason ?? undefined}>
        {reason}
      </span>
      <span className="num dim">{t('contextEngine.recycles.briefTokens', { tokens: briefTokens })}</span>
    </>
  );
}
