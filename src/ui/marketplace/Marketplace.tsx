import { useText } from './texts.ts';

/** Squads, skills and recipes to install. */
export function Marketplace() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('marketplace.title')}</h1>
        </header>
      </div>
    </div>
  );
}
