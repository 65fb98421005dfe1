import { useText } from './texts.ts';

/** The installed skills. */
export function SkillsScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('skills.title')}</h1>
        </header>
      </div>
    </div>
  );
}
