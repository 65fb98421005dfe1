import { useText } from './texts.ts';

/** The bots and the talks with them. */
export function BotsScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('bots.title')}</h1>
        </header>
      </div>
    </div>
  );
}
