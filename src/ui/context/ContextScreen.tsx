import { useText } from './texts.ts';

/** What the context engine remembers and hands out. */
export function ContextScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('contextEngine.title')}</h1>
        </header>
      </div>
    </div>
  );
}
