/** Steps on a web page that cost the maestro no turn: a link that is safe to follow and leads towards the goal. */
import { setTimeout as sleep } from 'node:timers/promises';
import { text } from '@halvek/shared/schema';
import { z } from 'zod';
import type { PageProbe } from '../../browser/page/contract.ts';
import type { BrowserPane } from '../../browser/pane.ts';
import type { BrowserPilot, BrowserStep } from '../../browser/pilot/contract.ts';
import { lookAt, probePage } from '../../browser/reading.ts';
import type { ToolKit } from '../kit/index.ts';
import { ToolRefusal } from '../kit/refusal.ts';
import { defineTool } from '../tool.ts';
import { personFirst } from './personFirst.ts';

/** As browser_read gives it: what tells how a click is vetted stays here. */
export const pageRead = ({ title, url, text: visible, clickables }: PageProbe) => ({
  ok: true as const,
  title,
  url,
  text: visible,
  clickables: clickables.map(({ label, x, y }) => ({ label, x, y })),
});

const look = (pane: BrowserPane) => lookAt(pane, probePage).catch(() => null);

const unreadable = () => new ToolRefusal('READ_FAILED', 'Could not read the page.');

const takeStep = async (
  pane: BrowserPane,
  pilot: BrowserPilot,
  goal: string,
  /** Waits until it may, or throws: the decision and the person take their time. */
  mayAct: () => Promise<void>,
  signal?: AbortSignal,
): Promise<BrowserStep> => {
  const probe = await look(pane);
  if (!probe) throw unreadable();
  const plan = await pilot.plan({ goal, probe, history: pane.actions, signal });
  if (process.env['EVU_OVIX_DEBUG'] === '1') {
    const { upstreamMs, elapsedMs } = plan.decision ?? {};
    const times = `upstreamMs=${upstreamMs ?? '-'} elapsedMs=${elapsedMs ?? '-'}`;
    console.log(`[ovix:browser_step] ${plan.kind}/${plan.reason} ${JSON.stringify(plan.telemetry)} ${times}`);
  }
  const index = plan.kind === 'click' ? (plan.index ?? -1) : -1;
  const element = probe.clickables[index];
  if (!element) {
    return { plan, probe, followed: null, moved: false, refused: plan.refused ?? null, note: plan.note ?? null };
  }

  const { label, x, y, fp, facts } = element;
  await mayAct();
  const landing = await pane.asAgent(() => pane.activateVerified({ index, x, y, fp, href: facts.href }));
  if (!landing.ok) {
    const { reason, moved } = landing;
    const now = (moved && (await look(pane))) || probe;
    return { plan, probe: now, followed: null, moved, ...pilot.refusal(index, reason, moved) };
  }
  await sleep(pilot.settleMs());
  const followed = { index, label, url: landing.url ?? facts.href };
  return { plan, probe: (await look(pane)) ?? probe, followed, moved: false, refused: null, note: null };
};

export const browserStepTools = (kit: ToolKit) => {
  const { services, guardPane } = kit;
  const isAutomateOn = process.env['EVU_OVIX_BROWSER_AUTOMATE'] === '1';
  const hasPilot = () => Boolean(services.browserPilot?.());

  const driving = async (paneId: string) => {
    const pane = services.browserPanes?.()?.find(paneId);
    const pilot = services.browserPilot?.();
    if (pane && pilot) return { pane, pilot: await pilot() };
    throw new ToolRefusal('NO_BROWSER', 'Browser pane does not exist.');
  };

  return [
    defineTool({
      name: 'browser_step',
      title: 'One browser step towards a goal',
      description:
        'Follows the one link of the page that leads towards the goal, and returns the new page as browser_read does, with `acted` true. It opens the address of the link, which loads the page anew: no script of the page runs, and the state of a single-page app is lost. It never types, submits, presses buttons or follows anything that looks irreversible. When it cannot decide you get exactly what browser_read returns, and go on by yourself; an element in `refused` will be refused again.',
      input: z.object({ paneId: z.string(), goal: text(1, 400) }),
      destructive: true,
      available: hasPilot,
      async handler({ paneId, goal }, ctx) {
        guardPane(ctx, paneId);
        const { pane, pilot } = await driving(paneId);
        const mayAct = personFirst(kit, ctx, pane);
        const { plan, probe, followed, moved, refused, note } = await takeStep(pane, pilot, goal, mayAct, ctx.signal);
        const page = pageRead(probe);
        // After a move the numbers of the old elements mean nothing any more.
        if (!followed) return { ...page, ...(note && { note }), ...(refused && !moved && { refused }) };
        const { choiceConfidence, reachable, relevance, relevanceLevel } = plan.telemetry;
        const { model = null, upstreamMs = null, elapsedMs = null } = plan.decision ?? {};
        return {
          ...page,
          acted: true,
          action: 'navigate',
          element: followed,
          ovix: {
            model,
            confidence: choiceConfidence,
            guard: reachable,
            relevance,
            relevanceLevel,
            upstreamMs,
            elapsedMs,
          },
        };
      },
    }),

    defineTool({
      name: 'browser_automate',
      title: 'Automate a browser mission',
      description:
        'Pursues a small mission on the page in several bounded steps, each taken as by browser_step and visible to the user, and returns the last page with a report on the run. When it cannot decide safely you get the page as browser_read returns it, with the `outcome`, and go on by yourself.',
      input: z.object({
        paneId: z.string(),
        mission: text(1, 400),
        maxSteps: z.int().min(1).max(12).optional(),
      }),
      destructive: true,
      available: () => isAutomateOn && hasPilot(),
      async handler({ paneId, mission, maxSteps }, ctx) {
        const { workspaceId } = guardPane(ctx, paneId);
        const { pane, pilot } = await driving(paneId);
        let stoppedBy: Error | undefined;
        const ready = personFirst(kit, ctx, pane);
        const mayAct = async (requireTime: () => void) => {
          await ready().catch((error: Error) => {
            stoppedBy = error; // the run tells only that it ended
            throw error;
          });
          requireTime();
        };
        const start = await look(pane);
        if (!start) throw unreadable();

        let first: BrowserStep | undefined;
        const run = await pilot.automate(
          { mission, maxSteps, start },
          {
            probe: () => look(pane),
            async step(goal, requireTime) {
              const step = await takeStep(pane, pilot, goal, () => mayAct(requireTime), ctx.signal);
              first ??= step;
              return step;
            },
            async scroll(deltaY, requireTime) {
              await mayAct(requireTime);
              await pane.asAgent(() => pane.input.scroll(deltaY));
            },
            ledger(entry) {
              try {
                kit.engine?.store.logAutomateStep?.(entry, workspaceId, ctx.missionId);
              } catch {} // a missing entry must not end the run
            },
          },
        );
        const { outcome, finalProbe, refused, runId, steps, budget, ovix } = run;
        const page = { ...pageRead(finalProbe ?? start), outcome, ...(refused && { refused }) };
        if (first?.plan.kind === 'fallback') return { ...page, ...(first.plan.note && { note: first.plan.note }) };
        const note = stoppedBy && { note: stoppedBy.message };
        return { ...page, ...note, automated: true, runId, mission, steps, budget, ovix };
      },
    }),
  ];
};
