import { type ReactNode, useState } from 'react';
import { Button, Markdown } from '../../kit/index.ts';
import { useText } from '../../texts.ts';

/** A part of the card under its small heading; `aside` stands at the heading's right. */
export function DetailSection({ label, aside, children }: { label: string; aside?: ReactNode; children: ReactNode }) {
  return (
    <section className="section">
      <div className="section-head">
        <h3 className="label">{label}</h3>
        {aside}
      </div>
      {children}
    </section>
  );
}

/** What agents wrote: formatted, or exactly as they wrote it. */
export function MarkdownSection({ label, text, empty }: { label: string; text: string; empty: string }) {
  const t = useText();
  const [raw, setRaw] = useState(false);
  const hint = raw ? t('board.viewFormattedHint') : t('board.viewRawHint');
  const toggle = text !== '' && (
    <Button size="xs" title={hint} aria-label={hint} onClick={() => setRaw(!raw)}>
      {raw ? t('board.viewFormatted') : t('board.viewRaw')}
    </Button>
  );
  return (
    <DetailSection label={label} aside={toggle}>
      {text === '' && <p className="dim">{empty}</p>}
      {text !== '' && (raw ? <pre className="raw-text">{text}</pre> : <Markdown text={text} />)}
    </DetailSection>
  );
}
