import type { BrowserAnnotation } from '@halvek/shared/domain/browserAnnotation';
import { Button, useTwoClicks } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { AnnotationItem } from './AnnotationItem.tsx';

interface AnnotationsDrawerProps {
  annotations: readonly BrowserAnnotation[];
  /** Comment mode is on. */
  enabled: boolean;
  layout: 'side' | 'below';
  onUpdate: (id: string, comment: string) => void;
  onRemove: (id: string) => void;
  onClear: () => void;
  onSend: () => void;
}

/** The comments on the page, to be mended and sent. */
export function AnnotationsDrawer(props: AnnotationsDrawerProps) {
  const { annotations, enabled, layout, onUpdate, onRemove, onClear, onSend } = props;
  const t = useText();
  const { armed, press, disarm } = useTwoClicks(onClear);
  const isEmpty = annotations.length === 0;
  return (
    <aside className={`pins pins-${layout}`} aria-label={t('browser.drawerTitle')}>
      <header>
        <h3>{t('browser.drawerTitle')}</h3>
        <span className="count">{annotations.length}</span>
        <span className="grow" />
        <Button
          size="xs"
          variant={armed ? 'danger' : 'ghost'}
          className="pins-clear"
          disabled={isEmpty}
          onClick={press}
          onBlur={disarm}
        >
          {t(armed ? 'browser.clearConfirm' : 'browser.clear')}
        </Button>
        <Button size="xs" variant="primary" className="pins-send" disabled={isEmpty} onClick={onSend}>
          {t('browser.send')}
        </Button>
      </header>
      {isEmpty ? (
        <p className="dim">{t(enabled ? 'browser.emptyOn' : 'browser.emptyOff')}</p>
      ) : (
        <ol>
          {annotations.map((annotation) => (
            <AnnotationItem key={annotation.id} annotation={annotation} onUpdate={onUpdate} onRemove={onRemove} />
          ))}
        </ol>
      )}
    </aside>
  );
}
