import { FolderOpen } from 'lucide-react';
import { Button, useAction } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { openInspected, pickAndOpenWorkspace } from '../../store/workspaces.ts';
import { useText } from '../../texts.ts';
import { useTour } from '../tour.ts';
import { AnswerError } from './AnswerError.tsx';
import { SetupStep } from './SetupStep.tsx';

/** The first project. Opening it ends the first run, and the tour begins in the cockpit. */
export function WorkspaceStep() {
  const t = useText();
  const workspaces = useApp((state) => state.workspaces);
  const { busy: opening, error, run } = useAction();
  const open = (request: () => Promise<void>) => {
    useTour.getState().armAutoStart();
    void run(request);
  };
  return (
    <SetupStep title={t('onboarding.welcome')} subtitle={t('onboarding.subtitle')}>
      <Button variant="primary" size="md" disabled={opening} onClick={() => open(pickAndOpenWorkspace)}>
        <FolderOpen className="icon" />
        {t('onboarding.pick')}
      </Button>
      {error !== null && <AnswerError message={error} />}
      {workspaces.length > 0 && (
        <section className="grid gap-2">
          <h2 className="label">{t('onboarding.recent')}</h2>
          <ul className="setup-list">
            {workspaces.map(({ id, name, path }) => (
              <li key={id}>
                <button
                  type="button"
                  className="setup-row"
                  disabled={opening}
                  onClick={() => open(() => openInspected(path))}
                >
                  <span className="ink">{name}</span>
                  <span className="num cut dim grow" title={path}>
                    {path}
                  </span>
                </button>
              </li>
            ))}
          </ul>
        </section>
      )}
    </SetupStep>
  );
}
