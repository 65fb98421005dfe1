import { useText } from '../texts.ts';

/** The squads to start a mission with. */
export function SquadPicker() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('squads.title')}</h1>
        </header>
      </div>
    </div>
  );
}
