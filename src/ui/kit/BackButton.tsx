import { ChevronLeft } from 'lucide-react';
import { useText } from '../texts.ts';

interface BackButtonProps {
  onClick: () => void;
  /** Where it leads, if that is not plain. */
  label?: string;
}

/** Stands before or above a title, and leads to where the person came from. */
export function BackButton({ onClick, label }: BackButtonProps) {
  const t = useText();
  return (
    <button type="button" className="back flex-none" onClick={onClick}>
      <ChevronLeft className="icon icon-12" />
      {label ?? t('common.back')}
    </button>
  );
}
