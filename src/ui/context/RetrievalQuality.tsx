import type { ContextEngineGate, ContextEngineQuality } from '@halvek/shared/ipc/records';
import { fmtRate, fmtScore } from './format.ts';
import { Table, Tile, TILES } from './parts.tsx';
import { useText } from './texts.ts';

const COUNTERS = ['total', 'empty', 'underfilled', 'staleDropped'] as const;
const GATE_TONE = { open: 'online', shut: 'dim', unknown: 'warn' };

export function RetrievalQuality({ overall, bySource, gates }: ContextEngineQuality) {
  const t = useText();
  return (
    <>
      <section className="grid grid-cols-1 gap-2">
        <header className="row justify-between">
          <h2 className="label">{t('contextEngine.quality.title')}</h2>
          <span className="dim text-11">{t('contextEngine.quality.missions', { count: overall.missions })}</span>
        </header>
        <dl className={TILES}>
          {COUNTERS.map((counter) => (
            <Tile key={counter} label={t(`contextEngine.quality.${counter}`)} value={overall[counter]} />
          ))}
          <Tile label={t('contextEngine.quality.scoreP50')} value={fmtScore(overall.scoreP50)} />
          <Tile label={t('contextEngine.quality.scoreP90')} value={fmtScore(overall.scoreP90)} />
          <Tile label={t('contextEngine.quality.missRate')} value={fmtRate(overall.missRate)} />
        </dl>
        {bySource.length > 0 && (
          <Table
            minWidth={560}
            words={[t('contextEngine.quality.source.label')]}
            figures={[...COUNTERS, 'missRate' as const].map((name) => t(`contextEngine.quality.${name}`))}
          >
            {bySource.map((row) => (
              <tr key={row.source}>
                <td className="ink">{t(`contextEngine.quality.source.${row.source}`)}</td>
                {COUNTERS.map((counter) => (
                  <td key={counter} className="num">
                    {row[counter]}
                  </td>
                ))}
                <td className="num">{fmtRate(row.missRate)}</td>
              </tr>
            ))}
          </Table>
        )}
      </section>
      <GateStrip gates={gates} />
    </>
  );
}

function GateStrip({ gates }: { gates: ContextEngineGate[] }) {
  const t = useText();
  return (
    <section className="grid gap-2">
      <h2 className="label">{t('contextEngine.gates.title')}</h2>
      {gates.length === 0 && <p className="dim">{t('contextEngine.gates.empty')}</p>}
      {gates.map(({ id, state, reading, threshold }) => (
        <p key={id} className="mono pl-[3ch] -indent-[3ch]">
          <span className="ink">{id}</span>{' '}
          <span className={GATE_TONE[state]}>{t(`contextEngine.gates.state.${state}`)}</span>
          {` — ${reading}`}
          <span className="faint"> / {threshold}</span>
        </p>
      ))}
    </section>
  );
}
