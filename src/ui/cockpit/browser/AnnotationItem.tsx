import { type BrowserAnnotation, MAX_BROWSER_ANNOTATION_COMMENT } from '@halvek/shared/domain/browserAnnotation';
import { Camera, MousePointerClick, Scan, Trash2 } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { IconButton } from '../../kit/index.ts';
import { useText } from '../../texts.ts';

interface AnnotationItemProps {
  annotation: BrowserAnnotation;
  onUpdate: (id: string, comment: string) => void;
  onRemove: (id: string) => void;
}

export function AnnotationItem({ annotation, onUpdate, onRemove }: AnnotationItemProps) {
  const t = useText();
  const { id, index: n, kind, rect, element, pageUrl, screenshotPath } = annotation;
  const isElement = kind === 'element';
  const [w, h, x, y] = [rect.width, rect.height, rect.x, rect.y].map(Math.round) as [number, number, number, number];
  return (
    <li className="pin-item">
      <div className="row">
        <span className="pin-number">{n}</span>
        {isElement ? <MousePointerClick className="icon icon-12" /> : <Scan className="icon icon-12" />}
        <span>{t(isElement ? 'browser.kindElement' : 'browser.kindRegion')}</span>
        {screenshotPath !== null && (
          <span role="img" title={screenshotPath} aria-label={t('browser.screenshotSaved')}>
            <Camera className="icon icon-12 faint" />
          </span>
        )}
        <span className="grow" />
        <IconButton small danger label={t('browser.remove', { n })} onClick={() => onRemove(id)}>
          <Trash2 className="icon icon-12" />
        </IconButton>
      </div>
      <CommentField
        // A comment that was changed elsewhere takes the place of what is being typed.
        key={annotation.comment}
        label={t('browser.commentLabel', { n })}
        comment={annotation.comment}
        onSave={(comment) => onUpdate(id, comment)}
      />
      <p className="cut mono faint" title={pageUrl}>
        {element ? element.selector : t('browser.regionAt', { w, h, x, y })}
      </p>
      <p className="cut faint" title={pageUrl}>
        {pageUrl}
      </p>
    </li>
  );
}

interface CommentFieldProps {
  label: string;
  comment: string;
  onSave: (comment: string) => void;
}

/** Saves when it is left. A comment can't be emptied: pins are removed instead. */
function CommentField({ label, comment, onSave }: CommentFieldProps) {
  const [text, setText] = useState(comment);
  const isCancelled = useRef(false);
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (event.key === 'Escape') {
      event.stopPropagation();
      isCancelled.current = true;
      event.currentTarget.blur();
    } else if (event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing) {
      event.preventDefault();
      event.currentTarget.blur();
    }
  };
  const finish = () => {
    const next = text.trim();
    if (isCancelled.current || !next) setText(comment);
    else if (next !== comment) onSave(next);
    isCancelled.current = false;
  };
  return (
    <textarea
      className="input"
      rows={1}
      aria-label={label}
      maxLength={MAX_BROWSER_ANNOTATION_COMMENT}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={finish}
    />
  );
}
