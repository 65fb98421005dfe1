import type { Effort } from '@halvek/shared/domain/adapter';
import type { MissionMode } from '@halvek/shared/domain/mission';
import { resolveModelPool, type Squad } from '@halvek/shared/domain/squad';
import { toggled } from '@halvek/shared/values';
import { Paperclip } from 'lucide-react';
import { useId, useState } from 'react';
import { Button, Choice, Field, FIELD_CLASS, ipcMessage, PageHead, Problem } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { createDrafts } from '../store/drafts.ts';
import { activateWorkspace } from '../store/workspaces.ts';
import { useText } from '../texts.ts';
import {
  appendDictation,
  AttachmentChips,
  AudioLevelBars,
  DictationButton,
  useAttachments,
  useDictation,
} from '../voice/index.ts';
import { FigmaSourceSelector } from './FigmaSourceSelector.tsx';
import { Group } from './Group.tsx';
import { LeaderLine } from './LeaderLine.tsx';
import { CAPS, DEFAULT_MISSION_CAP, E2E_OPTIONS, EFFORT_OPTIONS, MODES, squadHasQa } from './missionChoices.ts';
import { MissionModelsSection } from './MissionModelsSection.tsx';
import { toggleReleased, withinPool } from './models.ts';
import { withEntry } from './squadDraft.ts';

export interface BriefComposerProps {
  squad: Squad;
  onBack: () => void;
}

interface Draft {
  brief: string;
  mode: MissionMode;
  cap: number | null;
  e2e: boolean;
  effort: Effort | null;
  figmaSourceIds: string[];
  modelPool: string[];
  agentModels: Record<string, string>;
}

/** What was written and chosen, by project and squad. It outlives the form: "Connect Figma" and a new pane lead elsewhere. */
const useDrafts = createDrafts<Partial<Draft>>('briefs');

/** Turns a squad into a running mission. */
export function BriefComposer({ squad, onBack }: BriefComposerProps) {
  const t = useText();
  const id = useId();
  const catalog = useApp((state) => state.catalog);
  const clis = useApp((state) => state.clis);
  // Another project may come into view while somebody writes.
  const [workspaceId] = useState(() => useApp.getState().activeWorkspaceId);
  const workspace = useApp((state) => state.workspaces.find(({ id: own, closed }) => own === workspaceId && !closed));
  const draftId = `${workspaceId} ${squad.id}`;
  const draft = useDrafts((drafts) => drafts[draftId]);
  const [isResumed] = useState(draft?.brief !== undefined);
  const { brief, mode, cap, e2e, effort, figmaSourceIds, modelPool, agentModels }: Draft = {
    brief: squad.briefTemplate,
    mode: 'squad',
    cap: DEFAULT_MISSION_CAP,
    e2e: false,
    effort: null,
    figmaSourceIds: [],
    modelPool: [],
    agentModels: {},
    ...draft,
  };
  const set = (change: Partial<Draft>) =>
    useDrafts.setState((drafts) => ({ [draftId]: { ...drafts[draftId], ...change } }));
  const forget = () => useDrafts.setState({ [draftId]: undefined });
  const [modelsOpen, setModelsOpen] = useState(false);
  const [starting, setStarting] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const attachments = useAttachments(undefined, draftId);
  const dictation = useDictation((said) => set({ brief: appendDictation(brief, said) }), `brief of ${draftId}`);

  const hasQa = squadHasQa(squad);
  const agents = squad.agentIds.flatMap((agentId) => catalog?.agents.find((agent) => agent.id === agentId) ?? []);
  const releaseModels = (pool: string[]) => {
    set({ modelPool: pool, agentModels: withinPool(agentModels, resolveModelPool(pool, squad.modelPool)) });
  };

  const start = async () => {
    if (!brief.trim() || starting) return;
    if (workspaceId === null) return setRefusal(t('settings.loginNoWorkspace'));
    if (!workspace) return setRefusal(t('squads.projectClosed'));
    setStarting(true);
    setRefusal(null);
    const { screen: before } = useApp.getState();
    try {
      const { id: missionId } = await evu.mission.create({
        workspaceId,
        mode,
        squadId: squad.id,
        brief: brief.trim(),
        maxUsd: cap,
        attachments: attachments.files,
        e2e: hasQa && e2e,
        figmaSourceIds,
        modelPool,
        agentModels,
        effort,
      });
      attachments.clear();
      dictation.reset();
      forget();
      evu.mission.start(missionId).catch(() => {}); // the mission itself tells why it could not start
      const { screen, activeWorkspaceId, setActiveMission, setScreen } = useApp.getState();
      // To look for the agent programs can take seconds, and the person may be writing elsewhere by now.
      if (screen === before) {
        if (activeWorkspaceId !== workspaceId) await activateWorkspace(workspaceId);
        setActiveMission(missionId);
        setScreen('cockpit');
      }
    } catch (error) {
      setRefusal(ipcMessage(error));
    }
    setStarting(false);
  };

  const leave = () => {
    attachments.clear();
    dictation.reset();
    forget();
    onBack();
  };

  return (
    <>
      <div className="page">
        <div className="page-column">
          <PageHead onBack={leave} label={squad.outcome} title={squad.name} subtitle={squad.description} />
          <div className="form">
            <FigmaSourceSelector
              sources={workspace?.figmaSources ?? []}
              chosen={figmaSourceIds}
              onToggle={(sourceId) => set({ figmaSourceIds: toggled(figmaSourceIds, sourceId) })}
            />
            <Field
              id={id}
              label={t('squads.brief')}
              aside={
                <div className="row gap-1">
                  {dictation.state === 'recording' && <AudioLevelBars analyser={dictation.analyser} bars={12} />}
                  <DictationButton dictation={dictation} withText />
                  <Button size="xs" title={t('attachments.attach')} onClick={attachments.pick}>
                    <Paperclip className="icon icon-12" />
                    {t('attachments.attach')}
                  </Button>
                </div>
              }
              error={attachments.error}
            >
              <textarea
                id={id}
                className={FIELD_CLASS}
                rows={5}
                placeholder={t('squads.briefPlaceholder')}
                ref={isResumed ? goToEnd : selectTemplate}
                autoFocus
                value={brief}
                onChange={(event) => set({ brief: event.target.value })}
                onPaste={attachments.onPaste}
                onDragOver={attachments.onDragOver}
                onDrop={attachments.onDrop}
              />
              <AttachmentChips files={attachments.files} onRemove={attachments.remove} />
            </Field>
            <Problem className="-mt-4">{dictation.error}</Problem>

            <div className="columns">
              <Group label={t('squads.mode')} hint={t(`squads.modeHint.${mode}`)}>
                <Choice
                  label={t('squads.mode')}
                  options={MODES.map((value) => ({ value, label: t(`missions.mode.${value}`) }))}
                  value={mode}
                  onChange={(value) => set({ mode: value })}
                />
              </Group>
              <Group label={t('squads.budget')} hint={t('squads.budgetHint')}>
                <Choice
                  label={t('squads.budget')}
                  options={CAPS.map((usd) => ({
                    value: String(usd),
                    label: usd === null ? t('squads.noBudget') : `$${usd}`,
                  }))}
                  value={String(cap)}
                  onChange={(value) => set({ cap: CAPS.find((usd) => String(usd) === value) ?? null })}
                />
              </Group>
              <Group label={t('squads.e2e')} hint={hasQa ? t('squads.e2eHint') : t('squads.e2eNeedsReviewer')}>
                <Choice
                  label={t('squads.e2e')}
                  options={E2E_OPTIONS.map((on) => ({
                    value: String(on),
                    label: on ? t('squads.e2eOn') : t('squads.e2eOff'),
                    disabled: !hasQa,
                  }))}
                  value={hasQa ? String(e2e) : null}
                  onChange={(value) => set({ e2e: value === 'true' })}
                />
              </Group>
              <Group label={t('squads.effort')} hint={t('squads.effortHint')}>
                <Choice
                  label={t('squads.effort')}
                  options={EFFORT_OPTIONS.map((level) => ({
                    value: String(level),
                    label: level ?? t('squads.effortInherit'),
                  }))}
                  value={String(effort)}
                  onChange={(value) => set({ effort: EFFORT_OPTIONS.find((level) => level === value) ?? null })}
                />
              </Group>
            </div>

            <MissionModelsSection
              squad={squad}
              agents={agents}
              open={modelsOpen}
              onToggleOpen={() => setModelsOpen(!modelsOpen)}
              pool={modelPool}
              effectivePool={resolveModelPool(modelPool, squad.modelPool)}
              onToggleModel={(model) => releaseModels(toggleReleased(modelPool, squad.modelPool, model))}
              onInherit={() => releaseModels([])}
              agentModels={agentModels}
              onAgentModel={(agentId, model) => set({ agentModels: withEntry(agentModels, agentId, model) })}
              clis={clis}
            />
          </div>
        </div>
      </div>
      <footer className="action-bar">
        <div className="wrap">
          <Problem className="w-full">{refusal}</Problem>
          <Button variant="primary" size="md" disabled={starting || !brief.trim()} onClick={start}>
            {starting && <i className="spinner" />}
            {t('squads.start')}
          </Button>
          <Button size="md" disabled={starting} onClick={leave}>
            {t('squads.cancel')}
          </Button>
          <p className="dim ml-2 min-w-0 flex-1 text-11">
            {workspace && <span>{t('squads.inProject', { project: workspace.name })} </span>}
            <LeaderLine squadId={squad.id} modelPool={modelPool} agentModels={agentModels} />
          </p>
        </div>
      </footer>
    </>
  );
}

/** The first words that are typed replace it. */
const selectTemplate = (field: HTMLTextAreaElement | null) => field?.select();
const goToEnd = (field: HTMLTextAreaElement | null) => field?.setSelectionRange(field.value.length, field.value.length);
