import { resolveModelPool, type Squad } from '@halvek/shared/domain/squad';
import { toggled } from '@halvek/shared/values';
import { Paperclip } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import {
  Button,
  CancelButton,
  Field,
  FIELD_CLASS,
  goToEnd,
  ipcMessage,
  PageHead,
  Problem,
  writeNextIn,
} from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useDraftFiles, useForm } from '../store/drafts.ts';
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
import { blankBrief, type Brief, isBegun, placeOfBrief } from './briefs.ts';
import { FigmaSourceSelector } from './FigmaSourceSelector.tsx';
import { LeaderLine } from './LeaderLine.tsx';
import { squadHasQa } from './missionChoices.ts';
import { MissionModelsSection } from './MissionModelsSection.tsx';
import { MissionOptions } from './MissionOptions.tsx';
import { toggleReleased, withinPool } from './models.ts';
import { withEntry } from './squadDraft.ts';

interface BriefComposerProps {
  squad: Squad;
  onBack: () => void;
}

/** Turns a squad into a running mission. */
export function BriefComposer({ squad, onBack }: BriefComposerProps) {
  const t = useText();
  const id = useId();
  const catalog = useApp((state) => state.catalog);
  const clis = useApp((state) => state.clis);
  const workspaceId = useApp((state) => state.activeWorkspaceId);
  const workspace = useApp((state) => state.workspaces.find(({ id: own }) => own === workspaceId));
  const own = placeOfBrief(workspaceId, squad);
  /** Another project's, when it was taken along from there and not changed since. */
  const [place, setPlace] = useState(own);
  const taken = useForm(place, blankBrief(squad), ['brief']);
  const { form, change } = useForm(own, blankBrief(squad), ['brief']);
  const wish = place === own ? form : taken.form;
  const { brief, mode, cap, e2e, effort, figmaSourceIds, modelPool, agentModels } = wish;
  const [isResumed] = useState(brief !== squad.briefTemplate);
  const set = (more: Partial<Brief>) => {
    change({ ...wish, ...more });
    if (place !== own) useDraftFiles.setState({ [own]: files });
    setPlace(own);
  };
  const [starting, setStarting] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const { files, clear } = useAttachments(undefined, place);
  const attachments = useAttachments(undefined, own);
  const isChanged = taken.isChanged || files.length > 0;
  /** For what changes the files: those of a brief that was taken along stay as they are in its project. */
  const here =
    <T,>(act: (of: T) => unknown) =>
    (of: T) => {
      set({});
      void act(of);
    };
  const dictation = useDictation((said) => set({ brief: appendDictation(brief, said) }), `brief of ${place}`);
  const isSpeaking = dictation.state !== 'idle';
  // Whoever notices that the wrong project is in front, and presses another one's tab, means this brief for that one.
  useEffect(
    () =>
      useApp.subscribe(({ activeWorkspaceId: next }, { activeWorkspaceId: last }) => {
        if (next === last || next === null) return;
        const there = placeOfBrief(next, squad);
        if (isBegun(there) || !(isBegun(place) || isSpeaking)) setPlace(there);
      }),
    [isSpeaking, place, squad],
  );

  const figmaSources = workspace?.figmaSources ?? [];
  const hasQa = squadHasQa(squad);
  const agents = squad.agentIds.flatMap((agentId) => catalog?.agents.find((agent) => agent.id === agentId) ?? []);
  const releaseModels = (pool: string[]) => {
    set({ modelPool: pool, agentModels: withinPool(agentModels, resolveModelPool(pool, squad.modelPool)) });
  };

  const start = async () => {
    if (!brief.trim() || starting) return;
    if (workspaceId === null) return setRefusal(t('settings.loginNoWorkspace'));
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
        attachments: files,
        e2e: hasQa && e2e,
        figmaSourceIds: figmaSourceIds.filter((sourceId) => figmaSources.some((source) => source.id === sourceId)),
        modelPool,
        agentModels,
        effort,
      });
      clear();
      dictation.reset();
      taken.forget();
      evu.mission.start(missionId).catch(() => {}); // the mission itself tells why it could not start
      const { screen, activeWorkspaceId, setActiveMission, setScreen } = useApp.getState();
      // To look for the agent programs can take seconds, and the person may be writing elsewhere by now.
      if (screen === before) {
        // Else whoever has pressed another project's tab meanwhile would believe that it works there.
        if (activeWorkspaceId !== workspaceId) await activateWorkspace(workspaceId);
        setActiveMission(missionId);
        writeNextIn(missionId); // to the maestro
        setScreen('cockpit');
      }
    } catch (error) {
      setRefusal(ipcMessage(error));
    }
    setStarting(false);
  };

  const cancel = () => {
    clear();
    dictation.reset();
    onBack();
  };

  return (
    <>
      <div className="page">
        <div className="page-column">
          <PageHead
            {...{ onBack, isChanged }}
            label={squad.outcome || t('squads.custom')}
            title={squad.name}
            subtitle={squad.description}
          />
          <div className="form">
            <FigmaSourceSelector
              sources={figmaSources}
              chosen={figmaSourceIds}
              onToggle={(sourceId) => set({ figmaSourceIds: toggled(figmaSourceIds, sourceId) })}
              onConnect={() => {
                set({}); // for this project the brief is meant, and it has to be here when they come back
                useApp.getState().setScreen('settings');
              }}
            />
            <Field
              id={id}
              label={t('squads.brief')}
              aside={
                <div className="row gap-1">
                  {dictation.state === 'recording' && <AudioLevelBars analyser={dictation.analyser} bars={12} />}
                  <DictationButton dictation={dictation} withText />
                  <Button size="xs" title={t('attachments.attach')} onClick={here(attachments.pick)}>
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
                onPaste={here(attachments.onPaste)}
                onDragOver={attachments.onDragOver}
                onDrop={here(attachments.onDrop)}
              />
              <AttachmentChips files={files} onRemove={here(attachments.remove)} />
            </Field>
            <Problem className="-mt-4">{dictation.error}</Problem>

            <MissionOptions brief={wish} hasQa={hasQa} onChange={set} />
            <MissionModelsSection
              key={workspaceId}
              squad={squad}
              agents={agents}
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
          <CancelButton size="md" disabled={starting} form={taken} onCancel={cancel} />
          {workspace && <strong className="ink text-13">{t('squads.inProject', { project: workspace.name })}</strong>}
          <p className="dim ml-2 min-w-0 flex-1 text-11">
            <LeaderLine squadId={squad.id} modelPool={modelPool} agentModels={agentModels} />
          </p>
        </div>
      </footer>
    </>
  );
}

/** The first words that are typed replace it. */
const selectTemplate = (field: HTMLTextAreaElement | null) => field?.select();
