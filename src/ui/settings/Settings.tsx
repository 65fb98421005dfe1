import { useText } from '../texts.ts';

/** What the user can set. */
export function Settings() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('settings.title')}</h1>
        </header>
      </div>
    </div>
  );
}
