import type { WorkspaceInspection } from '@halvek/shared/ipc/records';
import { Folder, FolderGit2, X } from 'lucide-react';
import { type Action, Button, IconButton, Modal, Problem, useAction } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useSuspendNativeViews } from '../../store/nativeViews.ts';
import { openInspected, openWorkspace } from '../../store/workspaces.ts';
import { useText } from '../../texts.ts';

/** The choice of a project when the opened folder only holds some. */
export function SubprojectPicker() {
  const folder = useApp((state) => state.subprojectChoice);
  const opening = useAction(); // it outlives the dialog, which goes at the press
  return folder && <Picker folder={folder} {...opening} />;
}

function Picker({ folder, error, run, clearError }: Action & { folder: WorkspaceInspection }) {
  const t = useText();
  const setChoice = useApp((state) => state.setSubprojectChoice);
  useSuspendNativeViews(true);

  const close = () => {
    clearError();
    setChoice(null);
  };
  /** What cannot be opened brings the choice back, with the reason. */
  const choose = async (open: (path: string) => Promise<void>, path: string) => {
    setChoice(null);
    if (!(await run(() => open(path)))) setChoice(folder);
  };
  return (
    <Modal label={t('workspace.containerTitle')}>
      <header className="dialog-head">
        <h2>{t('workspace.containerTitle')}</h2>
        <IconButton label={t('common.close')} onClick={close}>
          <X className="icon" />
        </IconButton>
      </header>
      <div className="dialog-body">
        <div>
          <p className="truncate font-mono text-12 text-dim" title={folder.path}>
            {folder.path}
          </p>
          <p className="mt-2">{t('workspace.containerHint')}</p>
        </div>
        <ul className="subprojects">
          {folder.subprojects.map(({ path, name, markers }) => (
            <li key={path}>
              <button type="button" onClick={() => choose(openInspected, path)}>
                <FolderGit2 className="icon" />
                <span className="min-w-0 flex-1 truncate text-ink">{name}</span>
                <span className="text-11 text-dim">{markers.join(' · ')}</span>
              </button>
            </li>
          ))}
        </ul>
        <Problem>{error}</Problem>
      </div>
      <footer className="dialog-foot">
        <Button onClick={() => choose(openWorkspace, folder.path)}>
          <Folder className="icon" />
          {t('workspace.openAnyway')}
        </Button>
      </footer>
    </Modal>
  );
}
