import { Database, FileText, Gauge, GitCompare, History, Lightbulb, Recycle, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import {
  Badge,
  Button,
  Centered,
  codedText,
  FIELD_LOOK,
  IconButton,
  LoadFailure,
  LoadingLines,
  ScreenHead,
  Tabs,
  useQuery,
  useRevision,
} from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useActiveWorkspace, useWorkspaceMissions } from '../store/selectors.ts';
import { BriefingsTab } from './BriefingsTab.tsx';
import { CompareTab } from './CompareTab.tsx';
import { EpisodesTab } from './EpisodesTab.tsx';
import { FactsTab } from './FactsTab.tsx';
import { OverviewTab } from './OverviewTab.tsx';
import { UnavailableState } from './parts.tsx';
import { RecyclesTab } from './RecyclesTab.tsx';
import { useText } from './texts.ts';

const TABS = [
  { id: 'overview', icon: Gauge, byMission: false },
  { id: 'facts', icon: Lightbulb, byMission: false },
  { id: 'episodes', icon: History, byMission: true },
  { id: 'briefings', icon: FileText, byMission: true },
  { id: 'recycles', icon: Recycle, byMission: true },
  { id: 'compare', icon: GitCompare, byMission: false },
] as const;
type TabId = (typeof TABS)[number]['id'];

const RECORD_TABS = {
  facts: FactsTab,
  episodes: EpisodesTab,
  briefings: BriefingsTab,
  recycles: RecyclesTab,
  compare: CompareTab,
};

/** What the context engine remembers and hands out. */
export function ContextScreen() {
  const t = useText();
  const workspace = useActiveWorkspace();
  const missions = useWorkspaceMissions(workspace?.id ?? null);
  const [refreshes, setRefreshes] = useState(0);
  const revision = useRevision(evu.contextEngine.onChanged) + refreshes;
  const refresh = () => setRefreshes((count) => count + 1);
  const { data: status, error } = useQuery('status', () => evu.contextEngine.status(), revision);
  const [tab, setTab] = useState<TabId>('overview');
  const [missionId, setMissionId] = useState('');
  if (missionId && !missions.some(({ id }) => id === missionId)) setMissionId('');
  const isOff = status?.enabled === false;

  const body = () => {
    if (!workspace) return <Centered icon={<Database className="icon" />} title={t('memory.noWorkspace')} />;
    if (error) return <LoadFailure title={t('contextEngine.loadError')} hint={codedText(error)} onRetry={refresh} />;
    if (isOff) return <EngineOff />;
    if (!status) return <LoadingLines className="p-4" />;
    if (tab === 'overview') {
      return <OverviewTab key={workspace.id} workspaceId={workspace.id} {...{ status, revision, refresh }} />;
    }
    if (status.degraded) return <UnavailableState />;
    const Records = RECORD_TABS[tab];
    return (
      <Records key={`${workspace.id} ${missionId}`} workspaceId={workspace.id} missionId={missionId || undefined} />
    );
  };

  const pill = status?.enabled && (
    <Badge className="max-md:hidden" accent={`var(--color-${status.degraded ? 'warn' : 'online'})`}>
      {t(status.degraded ? 'contextEngine.degraded' : 'contextEngine.enabled')}
    </Badge>
  );
  return (
    <>
      <ScreenHead icon={Database} title={t('contextEngine.title')} subject={workspace?.name} note={pill}>
        {!isOff && missions.length > 0 && TABS.some(({ id, byMission }) => id === tab && byMission) && (
          <select
            className={`${FIELD_LOOK} cut h-7 max-w-56 text-12`}
            aria-label={t('contextEngine.missionFilter')}
            value={missionId}
            onChange={(event) => setMissionId(event.target.value)}
          >
            <option value="">{t('contextEngine.allMissions')}</option>
            {missions.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </select>
        )}
        {!isOff && (
          <IconButton label={t('memory.refresh')} onClick={refresh}>
            <RefreshCw className="icon" />
          </IconButton>
        )}
      </ScreenHead>
      {status?.enabled && (
        <Tabs
          className="flex-none border-b border-line px-1.5"
          label={t('contextEngine.title')}
          value={tab}
          onChange={setTab}
          options={TABS.map(({ id, icon: Icon }) => ({
            value: id,
            label: (
              <>
                <Icon className="icon" />
                {t(`contextEngine.tabs.${id}`)}
              </>
            ),
          }))}
        />
      )}
      <div
        key={tab}
        className="page [scrollbar-gutter:stable]"
        role="tabpanel"
        aria-label={t(`contextEngine.tabs.${tab}`)}
      >
        {body()}
      </div>
    </>
  );
}

function EngineOff() {
  const t = useText();
  return (
    <Centered
      icon={<Database className="icon" />}
      title={t('contextEngine.offTitle')}
      hint={t('contextEngine.offHint')}
      action={
        <Button variant="outline" onClick={() => useApp.getState().setScreen('settings')}>
          {t('settings.contextEngine')}
        </Button>
      }
    />
  );
}
