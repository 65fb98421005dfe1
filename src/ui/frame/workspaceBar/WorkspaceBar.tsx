import {
  Bot,
  Brain,
  CreditCard,
  Database,
  Dna,
  FileCode,
  FolderOpen,
  FolderPlus,
  Globe,
  House,
  type LucideIcon,
  MessageSquare,
  Mic,
  Pencil,
  Plus,
  Puzzle,
  Settings,
  ShieldCheck,
  Smartphone,
  Store,
} from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useEvolutionApprovals } from '../../evolution/index.ts';
import { IconButton, Refusal, RequestButton } from '../../kit/index.ts';
import { usePaneRefusal } from '../../newPane.ts';
import { type AppScreen, useApp } from '../../store/app.ts';
import { useActiveWorkspace, useIsBotAsking, useIsLoginWaiting } from '../../store/selectors.ts';
import { pickAndOpenWorkspace } from '../../store/workspaces.ts';
import { useText } from '../../texts.ts';
import { AppUrlDialog } from '../appUrl/AppUrlDialog.tsx';
import { openWorkspaceApp } from '../appUrl/openWorkspaceApp.ts';
import { useAppUrlPrompt } from '../appUrl/prompt.ts';
import { subscribeRemote, SyncMobileModal, useRemote } from '../phone/index.ts';
import { subscribeCliUsage, UsageChipCluster } from '../usage/index.ts';
import { IconAction, TextAction } from './actions.tsx';
import { NewPaneMenu } from './NewPaneMenu.tsx';
import type { NewPanePick } from './newPaneGroups.ts';
import { PluginViewActions } from './PluginViewActions.tsx';
import { subscribePluginViews } from './pluginViews.ts';
import { WorkspaceTabs } from './WorkspaceTabs.tsx';

type OpenPane = (pick?: NewPanePick) => void;

/** The open projects, what can be started, and the ways to every screen. Its empty middle moves the window. */
export function WorkspaceBar({ onNewPane }: { onNewPane: OpenPane }) {
  const t = useText();
  const spacer = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const subscriptions = [subscribeRemote(), subscribeCliUsage(), subscribePluginViews()];
    return () => {
      for (const end of subscriptions) end();
    };
  }, []);
  return (
    <nav className="workspacebar" data-tour="workspace-bar">
      <ScreenAction screen="home" icon={House} label={t('workspacebar.home')} />
      <WorkspaceTabs />
      <RequestButton
        label={t('workspace.open')}
        icon={<FolderPlus className="icon" />}
        request={pickAndOpenWorkspace}
      />
      <span ref={spacer} className="grow" />
      {/* What comes late, or comes and goes, takes the free room: no button moves under the pointer. */}
      <UsageChipCluster spacerRef={spacer} />
      <PluginViewActions />
      <Starters onNewPane={onNewPane} />
      <Screens />
      <SyncMobileModal />
      <AppUrlDialog />
    </nav>
  );
}

/** There the maestro is talked to. */
const showPanes = () => useApp.setState({ screen: 'cockpit', cockpitTab: 'terminals' });

function Starters({ onNewPane }: { onNewPane: OpenPane }) {
  const t = useText();
  const voiceOpen = useApp((state) => state.voiceOpen);
  const setVoiceOpen = useApp((state) => state.setVoiceOpen);
  const workspace = useActiveWorkspace();
  const paneRefusal = usePaneRefusal((state) => state.reason);
  return (
    <div className="bar-group">
      <TextAction icon={FolderOpen} label={t('workspacebar.files')} onClick={showPanes} />
      <TextAction icon={MessageSquare} label={t('workspacebar.chat')} onClick={showPanes} />
      <TextAction
        icon={Mic}
        label={t('workspacebar.assistant')}
        aria-pressed={voiceOpen}
        onClick={() => setVoiceOpen(!voiceOpen)}
      />
      <TextAction
        icon={Globe}
        label={t('workspacebar.openApp')}
        title={t('workspacebar.openAppHint')}
        disabled={!workspace}
        onClick={(event) => {
          event.currentTarget.blur(); // or the next Enter, meant for the new pane, would open one more
          if (workspace) void openWorkspaceApp(workspace.id, useApp.getState().activeMissionId);
        }}
      />
      {workspace?.appUrl && (
        <IconButton
          className="w-[18px]"
          label={t('workspacebar.editAppUrl')}
          title={`${t('workspacebar.editAppUrl')} — ${workspace.appUrl}`}
          onClick={() => useAppUrlPrompt.getState().show(workspace.id, 'edit')}
        >
          <Pencil className="icon icon-12" />
        </IconButton>
      )}
      <TextAction
        id="new-pane"
        icon={Plus}
        label={t('workspacebar.newPane')}
        accent
        onClick={(event) => {
          event.currentTarget.blur();
          onNewPane();
        }}
      />
      {paneRefusal !== null && <PaneRefusal reason={paneRefusal} />}
      <NewPaneMenu onPick={onNewPane} />
    </div>
  );
}

/** Why no pane opened, below the button, also when it was asked for by a key. */
function PaneRefusal({ reason }: { reason: string }) {
  const [place] = useState(() => document.getElementById('new-pane')!.getBoundingClientRect());
  return (
    <Refusal below={place} onDismiss={() => usePaneRefusal.setState({ reason: null })}>
      {reason}
    </Refusal>
  );
}

function Screens() {
  const t = useText();
  const approvals = useEvolutionApprovals();
  const loginWaits = useIsLoginWaiting();
  const bots = t('workspacebar.bots');
  const botAsks = useIsBotAsking();
  const hasContext = useApp((state) => state.settings?.contextEngine.enabled === true);
  const openSync = useRemote((state) => state.openSync);
  const accounts = t('workspacebar.webSessions');
  return (
    <div className="bar-group">
      <ScreenAction
        screen="bots"
        icon={Bot}
        label={botAsks ? `${bots} · ${t('workspacebar.needsYou')}` : bots}
        dot={botAsks ? 'var(--color-warn)' : undefined}
      />
      <ScreenAction
        screen="evolution"
        icon={Dna}
        label={approvals > 0 ? t('workspacebar.evolutionAwaiting', { count: approvals }) : t('workspacebar.evolution')}
        dot={approvals > 0 ? 'var(--color-warn)' : undefined}
      />
      <ScreenAction
        screen="webSessions"
        icon={ShieldCheck}
        label={loginWaits ? `${accounts} · ${t('webSessions.login.panelTitle')}` : accounts}
        dot={loginWaits ? 'var(--color-warn)' : undefined}
      />
      <ScreenAction screen="skills" icon={FileCode} label={t('workspacebar.skills')} />
      <ScreenAction screen="memory" icon={Brain} label={t('workspacebar.memory')} />
      <ScreenAction screen="subscriptions" icon={CreditCard} label={t('workspacebar.subscriptions')} />
      <ScreenAction screen="plugins" icon={Puzzle} label={t('workspacebar.plugins')} />
      {hasContext && <ScreenAction screen="context" icon={Database} label={t('workspacebar.contextEngine')} />}
      <ScreenAction screen="marketplace" icon={Store} label={t('workspacebar.marketplace')} />
      <IconAction icon={Smartphone} label={t('workspacebar.syncMobile')} onClick={openSync} />
      <ScreenAction screen="settings" icon={Settings} label={t('workspacebar.settings')} tour="settings" />
    </div>
  );
}

interface ScreenActionProps {
  screen: AppScreen;
  icon: LucideIcon;
  label: string;
  tour?: string;
  dot?: string | undefined;
}

function ScreenAction({ screen, ...action }: ScreenActionProps) {
  const active = useApp((state) => state.screen === screen);
  const setScreen = useApp((state) => state.setScreen);
  return <IconAction {...action} active={active} onClick={() => setScreen(screen)} />;
}
