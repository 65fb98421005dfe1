import { BackButton, Button, Problem, takeLostFocus, useAction } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { openBuilder } from '../store/bots.ts';
import { useText } from '../texts.ts';
import { RoleBadge } from './BotCard.tsx';
import { createDemoTeam, TEMPLATE_IDS, templateInput } from './templates.ts';

/** For a person who has no bot yet. */
export function BotsEmptyState() {
  const t = useText();
  const { busy, error, run } = useAction();
  return (
    <div className="page">
      <div className="page-column page-wide">
        <BackButton onClick={() => useApp.getState().setScreen('cockpit')} />
        <fieldset className="grid justify-items-center gap-3 pt-6 text-center" disabled={busy}>
          <div className="bots-hero" aria-hidden>
            <BotAvatar glyph="briefcase" size={56} ring />
            <i />
            <BotAvatar glyph="plane" size={56} />
            <span>{t('bots.templates.secretary.name')}</span>
            <span className="col-start-3">{t('bots.templates.flights.name')}</span>
          </div>
          <h1 ref={takeLostFocus} tabIndex={-1} className="outline-none">
            {t('bots.empty.title')}
          </h1>
          <p className="max-w-[56ch] text-13">{t('bots.empty.body')}</p>
          <div className="row wrap mt-2 justify-center">
            <Button variant="primary" size="md" onClick={() => openBuilder('create')}>
              {t('bots.empty.create')}
            </Button>
            <Button variant="outline" size="md" onClick={() => void run(createDemoTeam)}>
              {busy && <i className="spinner" />}
              {t('bots.empty.demo')}
            </Button>
          </div>
          <p className="field-hint">{t('bots.empty.demoHint')}</p>
          <Problem>{error}</Problem>
          <h2 className="label mt-8 justify-self-start">{t('bots.templates.title')}</h2>
          <div className="grid w-full gap-3 sm:grid-cols-3">
            {TEMPLATE_IDS.map((template) => {
              const { name, description, avatar, delegation } = templateInput(template);
              return (
                <article key={template} className="card grid-rows-[auto_1fr_auto]">
                  <h3 className="row">
                    <BotAvatar glyph={avatar.glyph} />
                    {name}
                  </h3>
                  <p>{description}</p>
                  <footer className="row wrap justify-between">
                    <RoleBadge role={delegation.canDelegate ? 'coordinator' : 'specialist'} />
                    <Button variant="outline" size="xs" onClick={() => openBuilder('create', null, { template })}>
                      {t('bots.templates.use')}
                    </Button>
                  </footer>
                </article>
              );
            })}
          </div>
        </fieldset>
      </div>
    </div>
  );
}
