import { Bot, Layers, Sparkles, X } from 'lucide-react';
import { useRef } from 'react';
import { Avatar, Button, IconButton, Modal, useDismiss } from '../../kit/index.ts';
import { useSuspendNativeViews } from '../../store/nativeViews.ts';
import { useText } from '../../texts.ts';

const rows = [
  ['squad', Layers],
  ['models', Sparkles],
  ['crossCli', Bot],
] as const;

/** How missions work, told once. */
export function MissionsIntro({ onDismiss }: { onDismiss: () => void }) {
  const t = useText();
  const dialog = useRef<HTMLDivElement>(null);
  useSuspendNativeViews(true);
  useDismiss(dialog, true, onDismiss); // Escape closes it wherever the focus is, and so does the backdrop
  return (
    <Modal ref={dialog} unasked label={t('missions.intro.title')} onEscape={onDismiss}>
      <header className="dialog-head items-start border-0 pt-4">
        <div className="grow">
          <span className="label">{t('missions.intro.kicker')}</span>
          <h2>{t('missions.intro.title')}</h2>
        </div>
        <IconButton label={t('common.close')} onClick={onDismiss}>
          <X className="icon" />
        </IconButton>
      </header>
      <div className="dialog-body gap-6 pt-2">
        <ul className="intro-rows">
          {rows.map(([row, Icon]) => (
            <li key={row}>
              <Avatar>
                <Icon className="icon" />
              </Avatar>
              {t(`missions.intro.rows.${row}`)}
            </li>
          ))}
        </ul>
        <Button variant="primary" size="md" className="w-full" onClick={onDismiss}>
          {t('missions.intro.gotIt')}
        </Button>
      </div>
    </Modal>
  );
}
