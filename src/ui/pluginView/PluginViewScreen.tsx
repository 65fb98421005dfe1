import { useText } from '../texts.ts';

/** The page of a plug-in. */
export function PluginViewScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('plugins.views.more')}</h1>
        </header>
      </div>
    </div>
  );
}
