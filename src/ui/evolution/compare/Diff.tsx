import { type GenomeDiffEntry, GenomeField } from '@halvek/shared/domain/evolution/genome';
import { toggled } from '@halvek/shared/values';
import { ChevronDown, ChevronRight, Shield } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import { MINUS } from '../vocabulary/format.ts';
import { diffCounts, diffRows, displayDiffText, fieldName } from './diffRows.ts';

/** More rows of one field are drawn only on request. */
const WINDOW = 400;
const SUMMARY_FIELDS = 5;

const LINE = {
  add: { sign: <span className="accent">+</span>, look: 'bg-accent/8' },
  remove: { sign: <span className="error">{MINUS}</span>, look: 'bg-error/8' },
  same: { sign: <span />, look: 'dim' },
};

export function DiffBlock({ diff }: { diff: readonly GenomeDiffEntry[] }) {
  const t = useText();
  const [closed, setClosed] = useState<readonly GenomeField[]>([]);
  const changed = diff.map(({ field }) => field);
  const unchanged = GenomeField.options.filter((field) => !changed.includes(field));
  const toggle = (field: GenomeField) => setClosed(toggled(closed, field));

  return (
    <section className="evo-card overflow-hidden">
      <header className="row wrap min-h-10 px-3">
        <h3>{t('evolution.diff.title')}</h3>
        <span className="dim grow text-11">
          {t('evolution.diff.counts', { changed: changed.length, unchanged: unchanged.length })}
        </span>
        {diff.length > 0 && (
          <Button size="xs" onClick={() => setClosed(closed.length > 0 ? [] : changed)}>
            {t(closed.length > 0 ? 'evolution.diff.expandAll' : 'evolution.diff.collapseAll')}
          </Button>
        )}
      </header>
      {diff.length === 0 && <p className="dim px-3 pb-3">{t('evolution.diff.none')}</p>}
      {diff.map((entry) => (
        <FieldDiff
          key={entry.field}
          entry={entry}
          isOpen={!closed.includes(entry.field)}
          onToggle={() => toggle(entry.field)}
        />
      ))}
      {diff.length > 0 && unchanged.length > 0 && (
        <p className="faint border-t border-line px-3 py-2 text-10">
          ▸ {unchanged.map((field) => t('evolution.diff.unchangedField', { field: fieldName(t, field) })).join(' · ')}
        </p>
      )}
    </section>
  );
}

function FieldDiff({ entry, isOpen, onToggle }: { entry: GenomeDiffEntry; isOpen: boolean; onToggle: () => void }) {
  const t = useText();
  const [expanded, setExpanded] = useState(false);
  const [limit, setLimit] = useState(WINDOW);
  const { field, approval, lines } = entry;
  const { add, remove } = diffCounts(lines);
  const rows = isOpen ? diffRows(lines, expanded) : [];
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  const more = 'dim block w-full py-1 pl-14 text-11 -outline-offset-2 hover:bg-hover hover:text-ink';

  return (
    <div className="border-t border-line">
      <button
        type="button"
        className="row min-h-8 w-full px-3 -outline-offset-2 hover:bg-hover"
        aria-expanded={isOpen}
        onClick={onToggle}
      >
        <Chevron className="icon icon-12 dim" aria-hidden />
        <strong>{fieldName(t, field)}</strong>
        {approval && (
          <Sensitive text={t('evolution.diff.needsApproval', { what: t(`evolution.approval.${approval}`) })} />
        )}
        <span className="num ml-auto">
          {add > 0 && <span className="accent">+{add}</span>}{' '}
          {remove > 0 && <span className="error">{MINUS + remove}</span>}
        </span>
      </button>
      {rows.slice(0, limit).map((row, index) =>
        row.kind === 'gap' ? (
          <button key={index} type="button" className={more} onClick={() => setExpanded(true)}>
            ⋯ {t('evolution.diff.unchangedLines', { count: row.count })}
          </button>
        ) : (
          <div
            key={index}
            className={`grid grid-cols-[32px_16px_1fr] gap-x-1 py-px pr-3 font-mono text-11 ${LINE[row.kind].look}`}
          >
            <span className="faint text-right select-none">{row.number}</span>
            <span className="text-center select-none">{LINE[row.kind].sign}</span>
            <span className="evo-prose">{displayDiffText(t, field, row)}</span>
          </div>
        ),
      )}
      {rows.length > limit && (
        <button type="button" className={more} onClick={() => setLimit(Infinity)}>
          {t('evolution.diff.showMore', { count: rows.length - limit })}
        </button>
      )}
    </div>
  );
}

export function DiffSummary({ diff }: { diff: readonly GenomeDiffEntry[] }) {
  const t = useText();
  return (
    <ul className="grid grid-cols-1 gap-1 text-12">
      {diff.slice(0, SUMMARY_FIELDS).map(({ field, approval, lines }) => {
        const { add, remove } = diffCounts(lines);
        const only = add + remove === 1 && lines.find(({ kind }) => kind !== 'same');
        const text = only
          ? `${fieldName(t, field)}: ${displayDiffText(t, field, only)}`
          : t('evolution.diff.summaryLine', { field: fieldName(t, field), add, remove });
        return (
          <li key={field} className="row">
            <span className="num">
              {add && remove ? <span className="warn">~</span> : LINE[add ? 'add' : 'remove'].sign}
            </span>
            <span className="cut" title={text}>
              {text}
            </span>
            {approval && <Sensitive text={t('evolution.diff.sensitive')} />}
          </li>
        );
      })}
      {diff.length > SUMMARY_FIELDS && (
        <li className="dim text-11">{t('evolution.diff.andMore', { count: diff.length - SUMMARY_FIELDS })}</li>
      )}
    </ul>
  );
}

function Sensitive({ text }: { text: string }) {
  return (
    <span className="row warn flex-none gap-1 text-10">
      <Shield className="icon icon-12" aria-hidden />
      {text}
    </span>
  );
}
