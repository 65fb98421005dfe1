import { useText } from '../texts.ts';

/** What agents know of the project. */
export function MemoryScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('memory.title')}</h1>
        </header>
      </div>
    </div>
  );
}
