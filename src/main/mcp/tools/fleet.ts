/** The one call of a normal rotation: waits until something needs the maestro, and tells it everything. */
import { isExecutorOf, isPersonsOwn, type Pane } from '@halvek/shared/domain/pane';
import { formatUsd } from '@halvek/shared/domain/pricing';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { describePending, ownerOf, PANE_POLL_MS } from '../kit/panes.ts';
import { recycleMessage } from '../kit/projectContext.ts';
import { ToolRefusal } from '../kit/refusal.ts';
import { isCalled } from '../kit/unheard.ts';
import { systemClock, type WaitClock } from '../kit/waitClock.ts';
import { defineTool, fail, type ToolCallContext } from '../tool.ts';
import { boardDigest, fleetDigest, type MissionWork } from './fleetDigest.ts';

export const fleetTools = (kit: ToolKit, clock: WaitClock = systemClock) => {
  const { state, engine } = kit;

  /** By mission: the `fleet.nudge` that its maestro was last given. */
  const toldOrders = new Map<string, string | undefined>();

  const compact = (paneId: string) => {
    const pane = state.panes.findPane(paneId);
    if (!pane) return { paneId, label: null, status: 'gone' as const, usd: 0 };
    return { paneId, label: pane.label, ...ownerOf(pane), status: pane.status, usd: pane.metrics.usd };
  };

  const readyAmong = (paneIds: readonly string[]) =>
    paneIds.flatMap((paneId) => {
      const pane = compact(paneId);
      const standing = kit.news.standing(paneId);
      if (standing === 'works') return [];
      if (standing !== 'asks') return [pane];
      const pending = state.panes.pendingPrompt(paneId);
      const asked = pending ? describePending(pending) : { question: '(question not captured)', choices: [] };
      return [{ ...pane, needsAnswer: true, ...asked }];
    });

  const workOf = (missionId: string): MissionWork => {
    const { boardColumns, boardCards, panes } = state.get();
    const isOwn = (record: { missionId: string | null }) => record.missionId === missionId;
    return {
      columns: boardColumns.filter(isOwn),
      cards: boardCards.filter(isOwn),
      executors: panes.filter((pane) => isExecutorOf(pane, missionId)),
      usersPanes: panes.filter(isPersonsOwn),
      reviewerLoad: state.board.boardReviewerLoad(missionId),
      securityLoad: state.board.boardSecurityLoad(missionId),
      silentMs: (paneId) => state.panes.paneSilentMs(paneId),
      isAtWorkOn: ({ id, assigneePaneId }) =>
        assigneePaneId !== null &&
        kit.news.wasSent(id, assigneePaneId) &&
        ['works', 'asks'].includes(kit.news.standing(assigneePaneId)),
    };
  };

  /** Changes when a card moves or changes hands. */
  const boardSignature = (missionId: string | null): string =>
    state
      .get()
      .boardCards.filter((card) => card.missionId === missionId)
      .map(({ id, columnId, assigneePaneId }) => `${id}:${columnId}:${assigneePaneId ?? '-'}`)
      .sort()
      .join('|');

  const hostMemory = async () => {
    try {
      return await kit.services.memoryGovernor?.()?.host();
    } catch (error) {
      console.error('[memory-gate] host() threw — reporting fleet without memory numbers:', error);
      return undefined;
    }
  };

  const missionDigest = (missionId: string, memory: object | undefined) => {
    const work = workOf(missionId);
    const mission = state.missions.findMission(missionId);
    const fleet = fleetDigest(work);
    toldOrders.set(missionId, fleet.nudge);
    return {
      ...(mission && { cost: { usd: mission.usd, formatted: formatUsd(mission.usd), maxUsd: mission.maxUsd } }),
      board: boardDigest(work),
      fleet: { ...fleet, ...(memory && { hostMemory: memory }) },
    };
  };

  /** How full the contexts are. Each call above the maestro's limit counts; at last they are refused. */
  const contextOf = async (ctx: ToolCallContext) => {
    const live = engine && kit.contextAtStart && ctx.paneId === null ? await kit.liveContextFor(ctx) : null;
    if (!engine || !live) return {};
    const { settings } = engine;
    // A degraded engine could not give the maestro the fresh start that it would demand.
    const recycle = engine.status().degraded ? null : engine.recycle.check(live, settings);
    if (recycle && 'refuse' in recycle) {
      throw new ToolRefusal(
        'MAESTRO_CONTEXT_RECYCLE',
        `Rotations are exhausted — call maestro_yield now. ${recycle.refuse}`,
      );
    }
    const context = engine.decisions.digest(live, settings);
    if (!recycle) return { context };
    const { contextTokens, limit, rotationsLeft } = recycle;
    return { context, recycle: { ...recycle, message: recycleMessage(contextTokens, limit, rotationsLeft) } };
  };

  const isWatchable = (ctx: ToolCallContext, pane: Readonly<Pane> | undefined) =>
    pane !== undefined && kit.ownPane(ctx, pane);
  const wholeFleet = (ctx: ToolCallContext) =>
    (ctx.missionId === null
      ? state.get().panes.filter(({ engine: kind }) => kind !== 'maestro' && kind !== 'browser')
      : kit.news.panesOf(ctx.missionId)
    ).map(({ id }) => id);

  return [
    defineTool({
      name: 'pane_wait_any',
      title: 'Wait for any pane of the fleet',
      description:
        "Waits until something needs you, and returns the whole rotation in one call: the panes that are ready (`ready`), the status of every watched pane (`panes`), the executors' reports, already marked read (`reports`), the mission's cost (`cost`), the queues of security and QA, cards in audit or test, bugs and the load of both review pools (`board`), and backlog cards without an owner, idle executors and panes that look stuck (`fleet`). `fleet.nudge`, when present, is an ORDER that the app has computed, not a suggestion: carry it out in this same turn, before you wait again. This is the only call that a normal rotation needs. Do not follow it with mission_inbox, mission_cost or board_read: their content is already here, and board_read only adds a card's description, documents and activity. A pane that has been idle since you last heard of it does not end the wait. After the first ready pane it waits a little for others that are about to land. What the user writes ends the wait too, and stands in `userMessages`; so does what they have settled for your merge, in `appMessage`. A timeout is no error: `timedOut` true means that everyone is still busy. Ids that are not your panes are listed in `ignored`.",
      input: z.object({
        paneIds: z
          .array(z.string())
          .optional()
          .describe('Panes to watch; omitted = every executor pane of the mission'),
        timeoutMs: z.int().positive().max(600_000).default(120_000),
        settleMs: z
          .int()
          .min(0)
          .max(30_000)
          .default(4000)
          .describe(
            'After the first pane is ready, how long to keep collecting others before returning. 0 returns immediately.',
          ),
      }),
      async handler({ paneIds, timeoutMs, settleMs }, ctx) {
        const { missionId, signal } = ctx;
        const wanted = new Set(paneIds ?? wholeFleet(ctx));
        const watched = [...wanted].filter((id) => isWatchable(ctx, state.panes.findPane(id)));
        const deadline = clock.now() + timeoutMs;
        const boardAtEntry = boardSignature(missionId);
        const hasNewOrders = (mission: string) => {
          const { nudge } = fleetDigest(workOf(mission));
          return nudge !== undefined && nudge !== toldOrders.get(mission);
        };
        const pressure = await contextOf(ctx);

        const isAtRest = () => readyAmong(watched).length === watched.length;
        const isAsked = () => readyAmong(watched).some((pane) => 'needsAnswer' in pane && kit.news.isNews(pane.paneId));
        const needsMaestro = () =>
          isCalled(state, ctx) ||
          readyAmong(watched).some(({ paneId }) => kit.news.isNews(paneId)) ||
          (isAtRest() && kit.news.isRestNews(watched)) ||
          (missionId !== null &&
            (state.inbox.inboxUnread(missionId).length > 0 ||
              (boardSignature(missionId) !== boardAtEntry && hasNewOrders(missionId))));
        const pauseUntil = (end: number) => clock.sleep(Math.min(PANE_POLL_MS, end - clock.now()), signal);

        let isNeeded = needsMaestro();
        while (!isNeeded && clock.now() < deadline && !signal?.aborted) {
          await pauseUntil(deadline);
          isNeeded = needsMaestro();
        }
        const settled = isNeeded && watched.length > 0 ? Math.min(clock.now() + settleMs, deadline) : 0;
        while (clock.now() < settled && !signal?.aborted && !isCalled(state, ctx) && !isAsked()) {
          await pauseUntil(settled);
        }

        const memory = missionId === null ? undefined : await hostMemory();
        // The reports would be read for nobody. The next call finds them, as nothing is awaited from here on.
        if (signal?.aborted) return fail('CANCELLED', 'Nobody waits for this call any more.');
        const awaitsAnswer = isAsked();
        for (const { paneId } of readyAmong(watched)) kit.news.tell(paneId);
        if (isAtRest()) kit.news.tellRest(watched);
        const ready = isNeeded ? readyAmong(watched) : [];
        for (const { paneId } of ready) kit.news.seesQuestion(paneId);
        const shown = {
          ok: true,
          ready,
          reports: missionId === null ? [] : state.inbox.inboxList(missionId, { unreadOnly: true, markRead: true }),
          panes: watched.map(compact),
          ...(missionId !== null && missionDigest(missionId, memory)),
          ...pressure,
          ignored: [...wanted].filter((id) => !watched.includes(id)),
        };
        if (isAtRest() && !awaitsAnswer) {
          const hint =
            'None of these panes is working, so there is nothing to wait for: give out work, or end your turn if only the user can go on.';
          return { ...shown, timedOut: !isNeeded, hint };
        }
        if (isNeeded) return { ...shown, timedOut: false };
        return {
          ...shown,
          timedOut: true,
          hint: `Everyone is still busy — this is normal. Cost and reports above are already current. Act on \`fleet.nudge\` if it is present; otherwise ${
            state.missions.awaitsUser(missionId)
              ? 'end your turn: the answer to your question begins the next one, and so does whatever happens before.'
              : 'just call pane_wait_any again.'
          }`,
        };
      },
    }),

    defineTool({
      name: 'mission_inbox',
      title: 'Read executor reports',
      description:
        "Drains what executors have sent with agent_report (done, blocked, failed or progress, with `cardId` and `needsDecision`), newest last. By default it lists the unread reports and marks them read; unreadOnly false shows the whole history (at most 100, the oldest dropped), and markRead false looks without consuming. A report with `needsDecision` means that an executor sits idle, waiting for YOUR answer. `suggestedNextAction` is a second opinion on a report (SUCCESS, RETRY, CHANGE_MODEL, CHANGE_AGENT or ESCALATE_TO_MAESTRO, with its confidence and, for a change, a `model` or `agent` of the mission's squad): weigh it; it is never an instruction, nothing has acted on it, and its absence is not an approval.",
      input: z.object({
        missionId: z.string().optional().describe('Ignored when the caller has a mission identity'),
        unreadOnly: z.boolean().default(true),
        markRead: z.boolean().default(true),
      }),
      handler({ missionId: named, ...options }, ctx) {
        const missionId = kit.boardMissionFor(ctx, named);
        kit.guardMission(ctx, missionId);
        const reports = state.inbox.inboxList(missionId, options);
        return {
          ok: true,
          reports,
          unread: state.inbox.inboxUnread(missionId).length,
          needsDecision: reports.filter(({ needsDecision, status }) => needsDecision || status === 'blocked').length,
          suggestions: reports.filter(({ suggestedNextAction }) => suggestedNextAction).length,
        };
      },
    }),
  ];
};
