import { useText } from '../texts.ts';

/** What the agents have done and used. */
export function HomeScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('home.title')}</h1>
        </header>
      </div>
    </div>
  );
}
