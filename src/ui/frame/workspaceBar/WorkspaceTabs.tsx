import type { Workspace } from '@halvek/shared/domain/workspace';
import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { IconButton, ipcMessage, Refusal, useHandOnFocus } from '../../kit/index.ts';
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
  const [refusal, setRefusal] = useState<{ text: string; below: DOMRect } | null>(null); // where the tab stood then
  const refuse = (text: string) => tab.current && setRefusal({ text, below: tab.current.getBoundingClientRect() });
  const run = (request: Promise<unknown>) => void request.catch((error: unknown) => refuse(ipcMessage(error)));
  useEffect(() => {
    if (active) tab.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [active]);

  /** The change comes back as a push. The tab of the current workspace leads back to it, as from the settings. */
  const activate = () => {
    if (active) useApp.getState().setScreen('cockpit');
    run(evu.workspace.activate(workspace.id));
  };
  const close = async () => {
    const isOpen = !(await closeWorkspace(workspace.id));
    // A mission may have begun just before.
    if (isOpen && busyWorkspaceIds(useApp.getState()).includes(workspace.id)) refuse(t('workspacebar.closeBlocked'));
  };
  return (
    <div ref={tab} className="workspace" aria-current={active || undefined}>
      <button type="button" className="workspace-name" title={workspace.path} onClick={activate}>
        {workspace.name}
      </button>
      <IconButton
        label={t('workspacebar.closeWorkspace')}
        title={busy ? t('workspacebar.closeBlocked') : t('workspacebar.closeWorkspace')}
        aria-disabled={busy} // a disabled button could not say why
        onClick={() => (busy ? refuse(t('workspacebar.closeBlocked')) : run(close()))}
      >
        <X className="icon icon-12" />
      </IconButton>
      {refusal && (
        <Refusal below={refusal.below} onDismiss={() => setRefusal(null)}>
          {refusal.text}
        </Refusal>
      )}
    </div>
  );
}
