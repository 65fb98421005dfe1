import { useText } from '../texts.ts';

/** The first run. */
export function Onboarding() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('onboarding.welcome')}</h1>
        </header>
      </div>
    </div>
  );
}
