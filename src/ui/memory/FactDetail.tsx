import { Check, Copy, Pin, X } from 'lucide-react';
import { Badge, Button, IconButton, useCopy, useReturnFocus } from '../kit/index.ts';
import { useText } from '../texts.ts';
import { colorOf, type FactSelection, sectionLabel, TIER_TEXT } from './tree.ts';

interface FactDetailProps extends FactSelection {
  text: string;
  /** Facts in its tier. */
  total: number;
  onClose: () => void;
}

export function FactDetail({ section, tier, index, text, total, onClose }: FactDetailProps) {
  const t = useText();
  const { isCopied, copy } = useCopy();
  useReturnFocus();
  const color = colorOf(section);
  const CopyIcon = isCopied ? Check : Copy;
  return (
    <div className="flex min-h-0 flex-1 animate-[rise_var(--motion)_var(--ease)] flex-col">
      <header className="panel-head gap-1.5" style={{ '--tone': color }}>
        <i className="dot" />
        <h2 className="cut text-13" style={{ color }}>
          {sectionLabel(t, section)}
        </h2>
        <Badge accent={tier === 'archived' ? color : undefined} title={t(TIER_TEXT[tier].hint)}>
          {tier === 'archived' && <Pin className="icon" />}
          {t(TIER_TEXT[tier].name)}
        </Badge>
        <span className="count ml-auto flex-none">{t('memory.factPosition', { index: index + 1, total })}</span>
        <IconButton label={t('common.close')} onClick={onClose}>
          <X className="icon" />
        </IconButton>
      </header>
      <div className="panel-body">
        <h3 className="label">{t('memory.detailEyebrow')}</h3>
        <p className="ink mt-1 text-13 wrap-anywhere whitespace-pre-wrap">{text}</p>
      </div>
      <footer className="panel-foot row justify-between">
        <Button size="xs" variant="outline" onClick={() => copy(text)}>
          <CopyIcon className="icon icon-12" />
          {t(isCopied ? 'memory.copied' : 'memory.copy')}
        </Button>
        <span className="count">{text.length} ch</span>
      </footer>
    </div>
  );
}
