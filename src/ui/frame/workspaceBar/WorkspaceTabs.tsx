import type { Workspace } from '@halvek/shared/domain/workspace';
import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { IconButton, Refusal, useHandOnFocus } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { busyWorkspaceIds, useBusyWorkspaceIds } from '../../store/selectors.ts';
import { closeWorkspace } from '../../store/workspaces.ts';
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
  useHandOnFocus(tab);
  const [refused, setRefused] = useState<DOMRect | null>(null); // where the tab stood then
  const refuse = () => setRefused(tab.current?.getBoundingClientRect() ?? null);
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
        onClick={() => (busy ? refuse() : close(workspace.id, refuse))}
      >
        <X className="icon icon-12" />
      </IconButton>
      {refused && (
        <Refusal below={refused} onDismiss={() => setRefused(null)}>
          {t('workspacebar.closeBlocked')}
        </Refusal>
      )}
    </div>
  );
}

/** The change comes back as a push. The tab of the current workspace leads back to it, as from the settings. */
const activate = (workspaceId: string, isActive: boolean) => {
  if (isActive) useApp.getState().setScreen('cockpit');
  evu.workspace.activate(workspaceId).catch((error: unknown) => console.error(error));
};

/** A mission may have begun just before: then the workspace stays open. */
const close = async (workspaceId: string, onRefused: () => void) => {
  try {
    const isOpen = !(await closeWorkspace(workspaceId));
    if (isOpen && busyWorkspaceIds(useApp.getState()).includes(workspaceId)) onRefused();
  } catch (error) {
    console.error(error);
  }
};
