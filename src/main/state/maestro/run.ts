import { createWriteStream } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import type { Effort } from '@halvek/shared/domain/adapter';
import { formatAttachments } from '@halvek/shared/domain/attachment';
import { isCliUsable } from '@halvek/shared/domain/cliInfo';
import { backendAdapter, resolveMaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { Mission } from '@halvek/shared/domain/mission';
import { defaultModelForAdapter } from '@halvek/shared/domain/modelCatalog';
import type { Pane } from '@halvek/shared/domain/pane';
import { formatStack } from '@halvek/shared/domain/projectStack';
import { resolveAgentEffort } from '@halvek/shared/domain/squad';
import { cutText } from '@halvek/shared/values';
import { releaseConfigDir } from '../../cli/homes/privateHome.ts';
import { composeMissionBrief } from '../../maestro/brief/brief.ts';
import {
  type Maestro,
  MAESTRO_DEFAULT_EFFORT,
  type MaestroExit,
  type MaestroHandle,
  type MaestroRegistry,
  type MaestroStartOptions,
} from '../../maestro/contract.ts';
import { keepQuestionLast } from '../../maestro/render/openQuestion.ts';
import { nameIds } from '../../maestro/render/steps.ts';
import { linesOf, proseText } from '../../maestro/render/text.ts';
import { userEcho } from '../../panes/echo.ts';
import type { WholeContext } from '../core/context.ts';
import { say } from '../texts.ts';
import { writtenIn } from '../missions/personsWords.ts';
import { isOpen, missionFailures, respawnTimes } from './exit.ts';
import type { MaestroRuns } from './index.ts';
import { createMaestroNews } from './news.ts';
import type { IntegrationMcp } from './ports.ts';

const MAX_REASON_LENGTH = 300;
/** Others may be about to land, and an agent that has just come to rest may go on by itself. */
const HEED_MS = 1000;

/** null when none of the connected services can be used. */
const usable = <Entry>(mcp: IntegrationMcp<Entry> | undefined) => (mcp?.prompt.length ? mcp : null);

/** Appends the raw output to the file that EVU_MAESTRO_LOG names. */
const outputLog = () => {
  const file = process.env['EVU_MAESTRO_LOG'];
  if (!file) return null;
  const log = createWriteStream(file, { flags: 'a', mode: 0o600 });
  log.on('error', (error) => console.error('[maestro] output log:', error));
  return log;
};

export const createMaestroRuns = (ctx: WholeContext): MaestroRuns => {
  const { state, store, now } = ctx;
  const failures = missionFailures(ctx);
  const news = createMaestroNews(ctx);

  let registry: MaestroRegistry | null = null;
  let isClosing = false;

  const maestros = new Map<string, MaestroHandle>();
  /** The ends of all processes that still run, also of those that were told to stop. */
  const ends = new Set<Promise<unknown>>();
  const maestrosStoppedByApp = new WeakSet<MaestroHandle>();
  const maestroRespawns = new Map<string, number[]>();
  /** Raised by each start, so that the late end of an earlier run changes nothing. */
  const runNumbers = new Map<string, number>();
  /** The last run of each mission that was stopped. It may still be starting, and a resumed mission is "paused" then. */
  const stoppedRuns = new Map<string, number>();

  /** Of each mission's maestro, also after the person has closed it. */
  const echoPanes = new Map<string, Pane>();
  /** When the pane is there that was last opened again. */
  const reopened = new Map<string, Promise<void>>();
  /** Missions in which something has just happened. */
  const heeding = new Set<string>();

  const mayStart = (missionId: string, run: number) =>
    !isClosing &&
    runNumbers.get(missionId) === run &&
    stoppedRuns.get(missionId) !== run &&
    state.missions.findMission(missionId) !== undefined;

  const stop = (missionId: string, handle: MaestroHandle) => {
    maestrosStoppedByApp.add(handle);
    state.missions.keepUnheard(missionId, handle.takeUnheard());
    handle.stop();
  };

  const stopMaestro = (missionId: string) => {
    stoppedRuns.set(missionId, runNumbers.get(missionId) ?? 0);
    const handle = maestros.get(missionId);
    maestros.delete(missionId);
    if (handle) stop(missionId, handle);
  };

  const shouldRespawnMaestro: MaestroRuns['shouldRespawnMaestro'] = (missionId, handle, { isKilled }) => {
    if (!isKilled || maestrosStoppedByApp.has(handle)) return false;
    const times = respawnTimes(maestroRespawns.get(missionId) ?? [], now());
    if (times) maestroRespawns.set(missionId, times);
    return times !== null;
  };

  const onExit = (missionId: string, run: number, handle: MaestroHandle, exit: MaestroExit, lastLine: string) => {
    const { code } = exit;
    if (maestros.get(missionId) === handle) maestros.delete(missionId);
    state.missions.keepUnheard(missionId, handle.takeUnheard());
    if (isClosing || runNumbers.get(missionId) !== run) return;
    const mission = state.missions.findMission(missionId);
    if (maestrosStoppedByApp.has(handle)) return state.maestroPanes?.setStatus(missionId, 'idle');
    if (!isOpen(mission)) {
      return state.maestroPanes?.setStatus(missionId, code === 0 ? 'done' : 'error');
    }
    state.maestroPanes?.setStatus(missionId, 'error');
    if (!shouldRespawnMaestro(missionId, handle, exit)) {
      return failures.maestroGaveUp(mission, code, code === 0 || exit.isKilled ? '' : lastLine);
    }
    failures
      .resumeKilled(mission, code)
      .catch((error) => console.error(`[maestro] mission ${missionId} was not resumed:`, error));
  };

  /** Finds what the start needs; why it fails becomes the mission's summary. The mission gets another backend when its own CLI can't run any more. */
  const prepare = async (mission: Mission) => {
    const { bridge } = state;
    const workspace = state.workspaces.findWorkspace(mission.workspaceId);
    if (!workspace) throw new Error(say('workspaceGone'));
    if (!(await ctx.exists(workspace.path))) throw new Error(say('folderGone', { path: workspace.path }));
    if (!registry || !bridge) throw new Error(say('noOrchestration'));

    const clis = await state.models.refreshClis().catch(() => state.models.clis ?? []);
    const adapter = backendAdapter(mission.maestro);
    if (adapter && clis.length > 0 && !clis.some((cli) => cli.adapter === adapter && isCliUsable(cli))) {
      const { maestro: setting, maestroModel } = store.snapshot.settings;
      mission.maestro = resolveMaestroBackend(setting, clis, maestroModel).backend ?? mission.maestro;
    }
    const squad = state.squads.squadById(mission.squadId);
    mission.maestro = state.maestros.resolveMaestroInPool(mission.maestro, squad, mission, clis);
    const model =
      mission.maestro === 'mock' ? null : state.maestros.resolveMaestroModel(mission.maestro, squad, mission);

    const maestro = registry.get(mission.maestro);
    if (!maestro) throw new Error(`Maestro backend "${mission.maestro}" is not available.`);
    const env = state.models.maestroEnv();
    const { ready, reason } = await maestro.detect(env);
    if (!ready) throw new Error(reason || say('maestroUnavailable'));
    return { bridge, workspace, squad, maestro, model, env };
  };

  const openEchoPane = async (mission: Mission, model: string | null, effort: Effort): Promise<void> => {
    const adapter = backendAdapter(mission.maestro) ?? 'claude';
    const pane = await state.panes.createPane({
      workspaceId: mission.workspaceId,
      adapter,
      agentId: 'maestro',
      engine: 'maestro',
      model: model ?? defaultModelForAdapter(adapter) ?? undefined,
      effort,
      missionId: mission.id,
    });
    echoPanes.set(mission.id, pane);
  };

  /** In a new pane, so that nobody answers words that they no longer see. What the maestro will be told later follows it. */
  const showTalk = (missionId: string, later: readonly string[]) => {
    const talk = state.missionLists.getMissionTalk(missionId).map(({ from, text }) => {
      if (from === 'maestro') return proseText(text);
      const written = later.some((message) => message.trim() === text) ? '' : writtenIn(text);
      return written && userEcho(linesOf(written), from === 'board' ? say('viaBoard') : undefined);
    });
    if (talk.length > 0) state.maestroPanes?.push(missionId, talk.join(''));
  };

  const isEchoPane = (missionId: string) => (pane: Pane) =>
    pane.missionId === missionId && pane.engine === 'maestro' && pane.closedAt === null;

  const nameOf = (id: string): string | undefined => {
    const { panes, boardCards, boardColumns, tasks, missions } = store.snapshot;
    const titled = [boardCards, boardColumns, tasks].flatMap<{ id: string; title: string }>((rows) => rows);
    return (
      panes.find((pane) => pane.id === id)?.label ??
      titled.find((row) => row.id === id)?.title ??
      missions.find((mission) => mission.id === id)?.name
    );
  };

  /** Text, costs and chat lines of what the CLI prints. */
  const outputSink = (maestro: Maestro, missionId: string) => {
    const renderer = maestro.createRenderer();
    const log = outputLog();
    let lastLine = '';
    const onOutput = (chunk: string) => {
      log?.write(chunk);
      const { text, usage, say: lines = [] } = renderer.render(chunk);
      const shown = keepQuestionLast(nameIds(text, nameOf), state.watchdog?.pendingDecision(missionId));
      if (shown) state.maestroPanes?.push(missionId, shown);
      lastLine = stripVTControlCharacters(shown).trim().split('\n').at(-1)! || lastLine;
      const pane = echoPanes.get(missionId);
      if (usage && pane) state.costs.applyMaestroUsage(pane.id, usage, pane);
      for (const line of lines) {
        state.missions.rememberSaid(missionId, 'maestro', line);
        state.maestroSay?.(missionId, line);
      }
    };
    return { onOutput, lastLine: () => cutText(lastLine, MAX_REASON_LENGTH), close: () => log?.end() };
  };

  const integrationsOf = (missionId: string) => {
    const { supabase, vercel } = state.workspaces.missionIntegrationConnections(missionId);
    return {
      figma: usable(state.integrationMcp?.resolveFigmaMcp(state.workspaces.missionFigmaSources(missionId))),
      supabase: usable(state.integrationMcp?.resolveSupabaseMcp(supabase)),
      vercel: usable(state.integrationMcp?.resolveVercelMcp(vercel)),
    };
  };

  const projectMemoryText = async (workspaceId: string, workspacePath: string) => {
    const projectMemory = state.memory.projectMemory(workspaceId);
    let summary = '';
    try {
      await projectMemory?.announce(); // the executors' briefings must know it, too
      summary = (await projectMemory?.summary()) ?? '';
    } catch (error) {
      // Without a word, the project would count as new.
      summary = `It could not be read, so tell the user: ${error instanceof Error ? error.message : String(error)}`;
    }
    return state.contextEngine ? state.contextEngine.bootMemory(workspaceId, workspacePath, summary) : summary;
  };

  const showAtWork = (missionId: string) => {
    if (!state.missions.awaitsUser(missionId)) state.maestroPanes?.setStatus(missionId, 'thinking');
  };

  const takeNews = (missionId: string) => {
    const prompt = news.take(missionId);
    if (prompt) showAtWork(missionId);
    return prompt;
  };

  const launch = async (
    mission: Mission,
    { bridge, workspace, squad, maestro, model, env }: Awaited<ReturnType<typeof prepare>>,
    { run, resumeText, resuming, told }: { run: number; resumeText: string; resuming: boolean; told: number },
  ): Promise<void> => {
    const missionId = mission.id;
    /** A pause, an end or a newer start during one of the waits ends this one. */
    const isWanted = () => mayStart(missionId, run) && isOpen(mission);

    for (const { id } of store.snapshot.panes.filter(isEchoPane(missionId))) await state.panes.closePane(id);
    if (!isWanted()) return;
    const effort = squad && resolveAgentEffort(squad.maestroAgentId, squad.agentEfforts);
    await openEchoPane(mission, model, effort ?? MAESTRO_DEFAULT_EFFORT);
    showTalk(missionId, mission.unheard.slice(told));
    const { figma, supabase, vercel } = integrationsOf(missionId);
    const memory = await projectMemoryText(workspace.id, workspace.path);
    const defaultAdapter = await state.maestros.userDefaultAdapter();
    const config = await maestro.configure({
      mcpServerCmd: bridge.serverCommand(missionId),
      mcpServerEnv: bridge.serverEnv(),
      workspace: workspace.path,
      fileStores: Object.values(ctx.folders).filter((folder) => folder !== null),
      squad,
      mission: { modelPool: mission.modelPool, agentModels: mission.agentModels },
      locale: state.uiLocale(),
      env,
      model,
      effort,
      extraMcpServers: { ...figma?.servers, ...supabase?.servers, ...vercel?.servers },
      figma: figma?.prompt ?? null,
      supabase: supabase?.prompt ?? null,
      vercel: vercel?.prompt ?? null,
      contextEngine: state.contextEngine?.enabled ?? false,
      decisionEngine: state.decisionEngine?.enabled() ?? false,
      agentEvolution: state.hasEvolutionEngine,
      defaultAdapter,
    });
    const output = outputSink(maestro, missionId);
    const briefWith = (resumeContext: string) =>
      composeMissionBrief({
        brief: mission.brief,
        stack: formatStack(mission.stack),
        attachments: formatAttachments(mission.attachments),
        memory,
        resumeContext,
      });
    const start: MaestroStartOptions = {
      missionId,
      brief: briefWith(resumeText),
      briefAnew: (next) => briefWith(state.missions.nextTurnContext(missionId, next)),
      get maxUsd() {
        return mission.maxUsd; // the user may change it while the maestro runs
      },
      e2e: mission.e2e,
      scheduled: mission.scheduled,
      resuming,
      keepAlive: {
        turnEnded: () => state.missions.maestroTurnState(missionId),
        news: () => takeNews(missionId),
        rests() {
          const { awaitingUser } = state.missions.maestroTurnState(missionId);
          state.maestroPanes?.setStatus(missionId, awaitingUser ? 'waiting_for_input' : 'idle');
        },
        goesOn: () => showAtWork(missionId),
        stalled: (reason) => state.missions.maestroStalled(missionId, reason),
      },
      onOutput: output.onOutput,
    };
    news.begin(missionId);
    state.memory.beginsWith(missionId, memory);
    const handle = await maestro.start(start, config).catch(async (error: unknown) => {
      output.close();
      await releaseConfigDir(config.configDir); // it holds the relay's token
      throw error;
    });
    ends.add(handle.done);
    void handle.done.then((exit) => {
      ends.delete(handle.done);
      output.close();
      onExit(missionId, run, handle, exit, output.lastLine());
    });
    if (!isWanted()) return stop(missionId, handle);
    stopMaestro(missionId); // that of an overlapping start
    maestros.set(missionId, handle);
    if (mission.unheard.length > 0) {
      mission.unheard = mission.unheard.slice(told).filter((text) => {
        const isHeard = handle.send(text);
        if (isHeard) state.maestroPanes?.push(missionId, userEcho(text.replaceAll('\n', '\r\n')));
        return !isHeard;
      });
      state.missions.missionChanged(mission);
    }
    if (resumeText && store.snapshot.tasks.some((task) => task.missionId === missionId)) {
      mission.status = 'running';
      state.missions.missionChanged(mission);
    }
  };

  return {
    news,
    stopMaestro,
    shouldRespawnMaestro,
    maestroNotResumed: failures.maestroNotResumed,
    liveMaestro: (missionId) => maestros.get(missionId) ?? null,
    async showMaestro(missionId) {
      const mission = state.missions.findMission(missionId);
      const last = echoPanes.get(missionId);
      if (isOpen(mission) && last && !store.snapshot.panes.some(isEchoPane(missionId))) {
        const opening = openEchoPane(mission, last.model, last.effort)
          .then(() => showTalk(missionId, []))
          .catch((error) => console.error(`[maestro] mission ${missionId} got no pane for the answer:`, error));
        reopened.set(missionId, opening);
      }
      await reopened.get(missionId); // also for the next message: it would overtake this one
    },
    hasUnheard: (missionId) => maestros.get(missionId)?.hasUnheard() ?? false,
    takeUnheard: (missionId) => maestros.get(missionId)?.takeUnheard() ?? [],
    isResting: (missionId) => maestros.get(missionId)?.isResting() ?? false,
    heed(missionId) {
      if (!maestros.has(missionId) || heeding.has(missionId)) return;
      heeding.add(missionId);
      const look = () => {
        heeding.delete(missionId);
        news.noteRest(missionId);
        maestros.get(missionId)?.heed();
      };
      setTimeout(look, HEED_MS).unref();
    },

    attachOrchestration(backends, bridge, panes, systemLocale) {
      registry = backends;
      state.maestroPanes = panes;
      state.bridge = bridge;
      if (systemLocale) state.systemLocale = systemLocale;
      void state.models.refreshClis().catch(() => {});
      for (const clock of [state.watchdog, state.qaRecovery, state.missionUsageSampler]) clock?.start();
      panes?.attachMaestroSender((missionId, text) => {
        state.missions.revokeCloseConfirmation(missionId, { keepAsk: true });
        return state.missions.deliverToMaestro(missionId, text);
      });
    },

    async runMaestroMission(mission, resumeText = '', resuming = false, told = 0) {
      const { id: missionId } = mission;
      const run = (runNumbers.get(missionId) ?? 0) + 1;
      runNumbers.set(missionId, run);
      const isWanted = () => mayStart(missionId, run) && isOpen(mission);
      mission.status = 'planning'; // at once: to look for the CLIs can take seconds
      state.missions.missionChanged(mission);
      try {
        const prepared = await prepare(mission);
        if (!isWanted()) return mission;
        state.missions.missionChanged(mission); // it may have another backend now
        await launch(mission, prepared, { run, resumeText, resuming, told });
      } catch (error) {
        if (!isWanted()) {
          console.error(`[maestro] a start of mission ${missionId} failed that was no longer wanted:`, error);
          return mission;
        }
        stopMaestro(missionId); // that of an earlier run: its end would change nothing any more
        console.error(`[maestro] mission ${missionId} did not start:`, error);
        state.maestroPanes?.setStatus(missionId, 'error');
        failures.failMission(mission, error instanceof Error ? error.message : String(error));
      }
      return mission;
    },

    async stopAllMaestros(waitMs) {
      isClosing = true;
      for (const missionId of maestros.keys()) stopMaestro(missionId);
      if (ends.size > 0) await Promise.race([Promise.allSettled(ends), sleep(waitMs, undefined, { ref: false })]);
    },
  };
};
