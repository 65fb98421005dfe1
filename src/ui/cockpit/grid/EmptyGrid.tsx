import { SquareTerminal } from 'lucide-react';
import { useText } from '../../texts.ts';

export function EmptyGrid() {
  const t = useText();
  return (
    <div className="empty flex-1" data-tour="pane-grid">
      <SquareTerminal className="icon" />
      <b>{t('pane.empty')}</b>
      <p>{t('pane.emptyHint')}</p>
    </div>
  );
}
