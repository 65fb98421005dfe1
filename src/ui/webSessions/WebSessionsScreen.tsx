import { useText } from '../texts.ts';

/** The accounts at web sites that bots may use. */
export function WebSessionsScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('webSessions.title')}</h1>
        </header>
      </div>
    </div>
  );
}
