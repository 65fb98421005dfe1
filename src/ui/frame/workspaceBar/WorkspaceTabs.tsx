import type { Workspace } from '@halvek/shared/domain/workspace';
import { X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { IconButton } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useBusyWorkspaceIds } from '../../store/selectors.ts';
import { useText } from '../../texts.ts';

/** The open projects. The strip scrolls when there are many. */
export function WorkspaceTabs() {
  const workspaces = useApp(useShallow((state) => state.workspaces.filter(({ closed }) => !closed)));
  const activeId = useApp((state) => state.activeWorkspaceId);
  const busy = useBusyWorkspaceIds();
  return (
    <div
      className="workspaces"
      onWheel={(event) => {
        event.currentTarget.scrollLeft += event.deltaY; // a mouse has no sideways wheel
      }}
    >
      {workspaces.map((workspace) => (
        <Tab
          key={workspace.id}
          workspace={workspace}
          active={workspace.id === activeId}
          busy={busy.has(workspace.id)}
        />
      ))}
    </div>
  );
}

function Tab({ workspace, active, busy }: { workspace: Workspace; active: boolean; busy: boolean }) {
  const t = useText();
  const tab = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (active) tab.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [active]);
  return (
    <div ref={tab} className="workspace" aria-current={active || undefined}>
      <button
        type="button"
        className="workspace-name"
        title={workspace.path}
        onClick={() => activate(workspace.id, active)}
      >
        {workspace.name}
      </button>
      <IconButton
        label={t('workspacebar.closeWorkspace')}
        title={busy ? t('workspacebar.closeBlocked') : t('workspacebar.closeWorkspace')}
        aria-disabled={busy} // a disabled button could not say why
        onClick={() => !busy && close(workspace.id)}
      >
        <X className="icon icon-12" />
      </IconButton>
    </div>
  );
}

/** The change comes back as a push. The tab of the current workspace leads back to it, as from the settings. */
const activate = (workspaceId: string, isActive: boolean) => {
  if (isActive) useApp.getState().setScreen('cockpit');
  evu.workspace.activate(workspaceId).catch((error: unknown) => console.error(error));
};

const close = async (workspaceId: string) => {
  try {
    const { workspaces, activeWorkspaceId, panes } = await evu.workspace.close(workspaceId);
    useApp.getState().patch({ workspaces, activeWorkspaceId, panes });
  } catch (error) {
    console.error(error);
  }
};
