import { ChevronLeft } from 'lucide-react';
import { useText } from '../texts.ts';

/** Stands above a screen's title, and leads to where the person came from. */
export function BackButton({ onClick }: { onClick: () => void }) {
  const t = useText();
  return (
    <button type="button" className="back" onClick={onClick}>
      <ChevronLeft className="icon icon-12" />
      {t('common.back')}
    </button>
  );
}
