import { useText } from '../texts.ts';

/** Plug-ins to install, and those installed. */
export function PluginsScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('plugins.title')}</h1>
        </header>
      </div>
    </div>
  );
}
