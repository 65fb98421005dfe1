/** `computer_step`: a few safe steps towards a goal, each chosen by the decision service instead of a model's turn. */
import { setTimeout as wait } from 'node:timers/promises';
import type { OvixPort } from '../../ovix/port.ts';
import { type DesktopAgent, MAY_BE_OLD } from '../agent.ts';
import { centreOf, readScene, type Scene, type scenePayload, sceneToken } from '../bots/scene.ts';
import type { DesktopControlService } from '../service.ts';
import {
  buildDesktopStepAsk,
  DESKTOP_STEP_MAX_STEPS,
  desktopHistoryLine,
  desktopStepConfig,
  type Step,
} from './frame.ts';
import { planDesktopStep } from './plan.ts';
import { recheckElement, recheckWindow, sceneSafety } from './safety.ts';

/** What the loop needs of the admitted call. */
export interface StepCall {
  service: DesktopControlService;
  agent: DesktopAgent;
  signal: AbortSignal;
  /** Whether desktop control is still switched on, in the settings and for the bot. */
  isAllowed(): boolean;
  report(action: Step['action'] | 'step', target: string, ok: boolean, note: string): void;
  /** What the bot is told of the screen in the end. */
  show(scene: Scene): ReturnType<typeof scenePayload>;
}

export interface StepInput {
  goal: string;
  maxSteps?: number;
}

interface Stop {
  stoppedBecause: string;
  note?: string;
}

const DESKTOP_STEP_MAX_UNCHANGED = 2;
const REFUSED_NOW = 'refused_now';
const BY_HAND = 'computer_click / computer_type / computer_key';
const WORDS = {
  activate: { target: 'window', chosen: 'window', act: 'window switch', nothing: 'nothing happened' },
  click: { target: 'element', chosen: 'control', act: 'click', nothing: 'nothing was clicked' },
};

const halt = (call: StepCall): Stop | null => {
  if (call.signal.aborted) return { stoppedBecause: 'canceled' };
  if (call.isAllowed()) return null;
  const note = 'Desktop control was switched off while this step was running. Stop and tell the user.';
  return { stoppedBecause: 'switched_off', note };
};

/** Why the target no longer passes the checks, when it comes to acting. */
const refusedNow = (why: string) => ({ ok: false, code: REFUSED_NOW, message: why }) as const;

const act = ({ service, agent }: StepCall, scene: Scene, action: Step['action'], index: number) => {
  if (action === 'activate') {
    const window = scene.windows[index]!;
    const check = async () => {
      const now = await service.windows();
      const why = recheckWindow(window, now.ok ? now.windows : []);
      return why ? refusedNow(why) : null;
    };
    return agent.activateFound(window.id, check);
  }
  const find = async () => {
    const now = await readScene(service);
    const why = recheckElement(scene, index, now);
    return why ? refusedNow(why) : { ...centreOf(now.elements[index]!), into: now.active?.id };
  };
  return agent.clickFound(find, 'left', false);
};

/** Changes with all that a step can bring about, such as a window that opens behind. */
const traceOf = (scene: Scene) => [sceneToken(scene), ...scene.windows.map(({ id }) => id)].join();

/** Null when it was done. */
const perform = async (call: StepCall, scene: Scene, action: Step['action'], index: number): Promise<Stop | null> => {
  const words = WORDS[action];
  const target = `${words.target} #${index}`;
  const result = await act(call, scene, action, index);
  if (result.ok) {
    call.report(action, target, true, 'accepted');
    return null;
  }
  const halted = halt(call);
  if (halted) return halted;
  const why = result === MAY_BE_OLD ? 'user_is_typing' : result.code === REFUSED_NOW ? result.message : null;
  call.report(action, target, false, why ?? 'accepted');
  const note = why
    ? `Ovix chose ${words.chosen} ${index} but it no longer passes the checks at the moment of acting (${why}) — ${words.nothing}.`
    : `The ${words.act} Ovix chose failed (${result.code}).`;
  return { stoppedBecause: why ? REFUSED_NOW : 'act_failed', note: `${note} Decide from the screen below.` };
};

export const runDesktopStepLoop = async (call: StepCall, port: OvixPort | null, { goal, maxSteps }: StepInput) => {
  const config = desktopStepConfig();
  const limit = Math.min(maxSteps ?? config.maxSteps, DESKTOP_STEP_MAX_STEPS);
  const ovix = port?.isReady() ? port : null;
  const steps: Step[] = [];
  const history: string[] = [];
  let scene = await readScene(call.service);

  const takeStep = async (): Promise<Stop | null> => {
    const safety = sceneSafety(scene);
    const ask = ovix?.ask({ ...buildDesktopStepAsk({ goal, scene, safety, history }, config), signal: call.signal });
    const decision = (await ask) ?? null;
    const halted = halt(call);
    if (halted) return halted;
    const plan = planDesktopStep(decision, scene, safety);
    if (process.env.EVU_OVIX_DEBUG === '1') {
      const times = `upstreamMs=${decision?.upstreamMs ?? '-'} elapsedMs=${decision?.elapsedMs ?? '-'}`;
      const planned = `${plan.kind}/${plan.reason} ${JSON.stringify(plan.telemetry)}`;
      console.log(`[ovix:computer_step] ${new Date().toISOString()} ${planned} ${times}`);
    }
    if (plan.index === undefined) {
      call.report('step', '-', plan.kind === 'report', plan.reason);
      return { stoppedBecause: plan.reason, ...(plan.note && { note: plan.note }) };
    }

    const before = scene;
    const stop = await perform(call, before, plan.kind, plan.index);
    if (stop && halt(call)) return stop; // the screen is no longer ours to read
    if (!stop) await wait(config.settleMs, null, { signal: call.signal }).catch(() => {}); // Stop ends the wait
    scene = await readScene(call.service);
    if (stop) return stop;

    const step = { action: plan.kind, index: plan.index, changed: traceOf(scene) !== traceOf(before) };
    history.push(desktopHistoryLine(steps.push(step), step, before));
    const unchanged = steps.length - 1 - steps.findLastIndex(({ changed }) => changed);
    if (unchanged < DESKTOP_STEP_MAX_UNCHANGED) return null;
    const note = `The last ${unchanged} actions left the screen exactly as it was, so Halvek Evu stopped rather than keep clicking. Look at the screen below and decide.`;
    return { stoppedBecause: 'stuck', note };
  };

  let stop: Stop | null = null;
  while (!stop && steps.length < limit) stop = halt(call) ?? (await takeStep());

  const why = ovix
    ? 'Halvek Evu could not decide a step with enough confidence, so nothing was done'
    : 'Ovix is not available right now, so nothing was accelerated';
  return {
    ...call.show(scene),
    ovix: ovix ? 'on' : 'off',
    steps,
    stepCount: steps.length,
    ...(stop ?? { stoppedBecause: 'max_steps' }),
    next:
      steps.length > 0
        ? `Check the screen above (computer_screenshot if you need to SEE it) and judge whether the goal moved. Continue with another computer_step, or with ${BY_HAND}.`
        : `${why} — the screen above is untouched. Decide yourself with ${BY_HAND}.`,
  };
};
