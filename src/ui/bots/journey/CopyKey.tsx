import { Check, Copy } from 'lucide-react';
import { useCopy } from '../../kit/index.ts';
import { useText } from '../texts.ts';

/** A card's key. It came from a web page, so it is never a link. */
export function CopyKey({ value, wrap = false }: { value: string; wrap?: boolean }) {
  const t = useText();
  const { isCopied, copy } = useCopy();
  const Mark = isCopied ? Check : Copy;
  return (
    <button
      type="button"
      className="row dim -my-1 min-h-6 gap-1 text-left font-mono text-10 hover:text-ink"
      title={t('bots.journey.board.copyKey')}
      aria-label={t('bots.journey.board.copyKeyNamed', { key: value })}
      onClick={() => copy(value)}
    >
      <span className={wrap ? 'wrap-anywhere' : 'cut'}>{value}</span>
      <Mark className="icon icon-12" />
    </button>
  );
}
