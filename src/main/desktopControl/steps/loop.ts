/** `computer_step`: a few safe steps towards a goal, each chosen by the decision service instead of a model's turn. */
import { setTimeout as wait } from 'node:timers/promises';
import type { OvixPort } from '../../ovix/port.ts';
import { centreOf, readScene, type Scene, type scenePayload, sceneToken } from '../bots/scene.ts';
import type { DesktopResult } from '../contract.ts';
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
  signal: AbortSignal;
  /** Whether desktop control is still switched on, in the settings and for the bot. */
  isAllowed(): boolean;
  /** Ends early when the loop may not go on. The person is shown that it waits for them. */
  typingPauses(): Promise<DesktopResult>;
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

/** Looks at the target once more. The result is the refusal, or the act that may now follow. */
const recheck = async (
  call: StepCall,
  scene: Scene,
  action: Step['action'],
  index: number,
): Promise<string | (() => Promise<DesktopResult>)> => {
  const { service } = call;
  // First, as both may wait long for the person.
  const allowed = action === 'click' ? await service.prepareInput() : ({ ok: true } as const);
  const ready = allowed.ok ? await call.typingPauses() : allowed;
  if (!ready.ok) return async () => ready;
  if (action === 'activate') {
    const [window, now] = [scene.windows[index]!, await service.windows()];
    return recheckWindow(window, now.ok ? now.windows : []) ?? (() => service.activateWindow(window.id));
  }
  const now = await readScene(service);
  const refusal = recheckElement(scene, index, now);
  if (refusal) return refusal;
  const stillPauses = await service.typingPauses(() => true, 0); // reading the controls can take seconds
  if (!stillPauses.ok) return 'user_is_typing';
  const { x, y } = centreOf(now.elements[index]!);
  return () => service.click(x, y, 'left', false, now.active?.id);
};

/** Null when it was done. */
const perform = async (call: StepCall, scene: Scene, action: Step['action'], index: number): Promise<Stop | null> => {
  const words = WORDS[action];
  const target = `${words.target} #${index}`;
  const act = await recheck(call, scene, action, index);
  if (typeof act === 'string') {
    call.report(action, target, false, act);
    const note = `Ovix chose ${words.chosen} ${index} but it no longer passes the checks at the moment of acting (${act}) — ${words.nothing}. Decide from the screen below.`;
    return { stoppedBecause: 'refused_now', note };
  }
  const halted = halt(call);
  if (halted) return halted;
  const result = await act();
  call.report(action, target, result.ok, 'accepted');
  if (result.ok) return null;
  const note = `The ${words.act} Ovix chose failed (${result.code}). Decide from the screen below.`;
  return { stoppedBecause: 'act_failed', note };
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

    const step = { action: plan.kind, index: plan.index, changed: sceneToken(scene) !== sceneToken(before) };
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
