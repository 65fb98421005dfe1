import { Minus, Square, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useEffect, useState } from 'react';
import { isMac } from '../../kit/platform.ts';
import { closeWindow } from '../../store/unsavedPages.ts';
import { useText } from '../../texts.ts';
import { Wordmark } from './Wordmark.tsx';

/** The window has no frame of its own: this bar moves it, and closes it where the system draws no buttons. */
export function TitleBar() {
  const version = useAppVersion();
  return (
    <header className="titlebar" style={{ paddingLeft: isMac ? 78 : 12 }}>
      <div className="lockup">
        <Wordmark />
        <i aria-hidden />
        <span>Evu</span>
      </div>
      {version && <span className="version">{version}</span>}
      <span className="grow" />
      <WindowButtons />
    </header>
  );
}

export function WindowButtons() {
  const t = useText();
  const maximized = useMaximized();
  if (isMac) return null;
  return (
    <>
      <WindowButton label={t('titlebar.minimize')} onClick={() => evu.window.minimize()}>
        <Minus className="icon" />
      </WindowButton>
      <WindowButton label={t('titlebar.maximize')} onClick={() => evu.window.toggleMaximize()}>
        <Square className="icon" style={{ width: maximized ? 9 : 11 }} />
      </WindowButton>
      <WindowButton label={t('titlebar.close')} onClick={closeWindow} danger>
        <X className="icon" />
      </WindowButton>
    </>
  );
}

interface WindowButtonProps {
  label: string;
  onClick: () => void;
  danger?: boolean;
  children: ReactNode;
}

function WindowButton({ label, onClick, danger, children }: WindowButtonProps) {
  return (
    <button
      type="button"
      className={`window-btn ${danger ? 'window-btn-close' : ''}`}
      aria-label={label}
      onMouseDown={(event) => event.preventDefault()} // the keyboard stays in the terminal, or in the page
      onClick={onClick}
    >
      {children}
    </button>
  );
}

const useAppVersion = (): string | null => {
  const [version, setVersion] = useState<string | null>(null);
  useEffect(() => {
    evu.update.getStatus().then(
      (status) => setVersion(status.currentVersion),
      () => {}, // the bar does without
    );
  }, []);
  return version;
};

const useMaximized = (): boolean => {
  const [maximized, setMaximized] = useState(false);
  useEffect(() => evu.window.onState((state) => setMaximized(state.maximized)), []);
  return maximized;
};
