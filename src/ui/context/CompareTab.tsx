import type { ContextEngineCompareRow } from '@halvek/shared/domain/contextEngine/status';
import { GitCompare } from 'lucide-react';
import { Badge, useQuery } from '../kit/index.ts';
import { avg, fmtCount, fmtRate, fmtUsd } from './format.ts';
import { Records, type Scope, Table, TitleCell } from './parts.tsx';
import { useText } from './texts.ts';

export function CompareTab({ workspaceId }: Scope) {
  const t = useText();
  const loaded = useQuery(`compare:${workspaceId}`, () => evu.contextEngine.compare({ workspaceId, limit: 10 }));
  return (
    <Records {...loaded} icon={GitCompare} empty={t('contextEngine.compare.empty')}>
      {(rows) => (
        <>
          <div className="grid grid-cols-2 gap-2 p-4">
            <SummaryCard label={t('contextEngine.compare.engineOff')} rows={rows.filter(({ engineOn }) => !engineOn)} />
            <SummaryCard
              label={t('contextEngine.compare.engineOn')}
              rows={rows.filter(({ engineOn }) => engineOn)}
              highlight
            />
          </div>
          <Table
            minWidth={640}
            words={[t('contextEngine.compare.mission'), t('contextEngine.compare.engine')]}
            figures={(['usd', 'avgContext', 'reworkRate', 'briefings'] as const).map((name) =>
              t(`contextEngine.compare.${name}`),
            )}
          >
            {rows.map(({ missionId, name, engineOn, usd, avgContext, reworkRate, briefings }) => (
              <tr key={missionId}>
                <TitleCell title={name} />
                <td>
                  <Badge accent={engineOn ? 'var(--accent)' : undefined}>
                    {t(engineOn ? 'contextEngine.enabled' : 'contextEngine.disabled')}
                  </Badge>
                </td>
                <td className="num">{fmtUsd(usd)}</td>
                <td className="num">{fmtCount(avgContext, t.locale)}</td>
                <td className={`num ${reworkRate > 0 ? 'warn' : ''}`}>{fmtRate(reworkRate)}</td>
                <td className="num">{briefings}</td>
              </tr>
            ))}
          </Table>
        </>
      )}
    </Records>
  );
}

function SummaryCard({
  label,
  rows,
  highlight,
}: {
  label: string;
  rows: ContextEngineCompareRow[];
  highlight?: boolean;
}) {
  const t = useText();
  const figure = (name: 'usd' | 'avgContext' | 'reworkRate', format: (mean: number | null) => string) => (
    <span>
      {t(`contextEngine.compare.${name}`)}: <span className="num ink">{format(avg(rows.map((row) => row[name])))}</span>
    </span>
  );
  return (
    <section className={`card content-start ${highlight ? 'is-selected' : ''}`}>
      <h2 className="label">
        {label} ({rows.length})
      </h2>
      {rows.length === 0 ? (
        <p className="dim">{t('contextEngine.compare.noSamples')}</p>
      ) : (
        <p className="row wrap gap-x-4 gap-y-1">
          {figure('usd', fmtUsd)}
          {figure('avgContext', (mean) => fmtCount(mean, t.locale))}
          {figure('reworkRate', fmtRate)}
        </p>
      )}
    </section>
  );
}
