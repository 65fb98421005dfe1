import { useText } from './texts.ts';

/** How agents get better, and what awaits approval. */
export function EvolutionScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('workspacebar.evolution')}</h1>
        </header>
      </div>
    </div>
  );
}
