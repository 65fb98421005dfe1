/** All questions about one scene, for one ask of the decision service. It is told nothing of what is withheld. */
import { askSettings, MAX_GOAL_CHARS, MAX_TITLE_CHARS, noul, stepConfig } from '../../browser/pilot/frame.ts';
import { peerText } from '../../common/untrustedText.ts';
import { numberFromEnv } from '../../ovix/envBars.ts';
import type { OvixGates } from '../../ovix/gate.ts';
import type { OvixAsk } from '../../ovix/port.ts';
import type { OvixQuestions } from '../../ovix/protocol.ts';
import type { Scene } from '../bots/scene.ts';
import type { DesktopElement, DesktopWindow } from '../contract.ts';
import { mayLookInto, type SceneSafety } from './safety.ts';

export const DESKTOP_STEP_MAX_STEPS = 10;
const MAX_HISTORY = 8;
const MAX_NAME_CHARS = 120;
const DESKTOP_FALLBACK_ACTION_LABELS = ['read_again', 'give_up'];

export const desktopStepConfig = () => ({
  ...stepConfig('EVU_OVIX_DESKTOP_', 'EVU_OVIX_DESKTOP_DEADLINE_MS'),
  maxSteps: numberFromEnv('EVU_OVIX_DESKTOP_MAX_STEPS', 4, 1, DESKTOP_STEP_MAX_STEPS),
  settleMs: numberFromEnv('EVU_DESKTOP_SETTLE_MS', 400, 0, 5000),
});

const elementText = ({ role, name }: DesktopElement) => `${role} "${peerText(name.trim(), MAX_NAME_CHARS)}"`;
const windowText = ({ title }: DesktopWindow) => `window "${peerText(title.trim(), MAX_NAME_CHARS)}"`;

export interface Step {
  action: 'activate' | 'click';
  /** The position in the scene that it was chosen from. */
  index: number;
  changed: boolean;
}

export const desktopHistoryLine = (number: number, { action, index, changed }: Step, scene: Scene): string => {
  const did =
    action === 'click'
      ? `clicked ${index} (${elementText(scene.elements[index]!)})`
      : `switched to window ${index} (${windowText(scene.windows[index]!)})`;
  return `${number}. ${did} — the screen ${changed ? 'changed' : 'did NOT change'}`;
};

/** A position and its text. */
type Option = readonly [number, string];

const choice = (instructions: string, criteria: Record<string, string>) =>
  ({ type: 'choice', instructions, criteria }) as const;

const questionsFor = (windows: Option[], elements: Option[]): OvixQuestions => ({
  goal_reached: noul(
    'Is the goal already achieved on screen, with no further action?',
    'the goal is already met',
    'more work is needed',
  ),
  is_blocked: noul(
    'Is the active window an error, a permission prompt, a login or a system dialog that blocks the work, rather than the application the goal is about?',
    'the screen is blocked',
    'the application is usable',
  ),
  action_kind: choice('Which single action best advances the goal from this screen?', {
    type: 'text has to be typed into the active window before anything else can help',
    read_again: 'none of the above — hand the screen back to the model to decide',
    give_up: 'this goal cannot be pursued from what is on screen',
    ...(windows.length > 0 && { activate_window: 'switch to one of the listed windows' }),
    ...(elements.length > 0 && { click: 'click one of the listed controls of the active window' }),
  }),
  needs_typing: noul(
    'Does advancing the goal require typing text into the active window, rather than clicking or switching windows?',
    'text must be typed first',
    'no typing is needed to advance',
  ),
  ...(windows.length > 0 && {
    window_fits: noul(
      'Is one of the listed windows the application the goal needs? Answer false if none of them is, even if one has a similar name.',
      'one of the listed windows serves the goal',
      'none of them does',
    ),
    which_window: choice(
      'Which listed window should be brought to the front? Answer with the number shown before it.',
      Object.fromEntries(windows),
    ),
  }),
  ...(elements.length > 0 && {
    reachable: noul(
      'Can the goal plausibly be advanced by clicking one of the listed controls? Answer false if none of them serves the goal, even if one has a similar name.',
      'one of the listed controls serves the goal',
      'none of them does',
    ),
    which_element: choice(
      'Which listed control should be clicked to advance the goal? Answer with the number shown before it.',
      Object.fromEntries(elements),
    ),
  }),
});

export const buildDesktopStepAsk = (
  { goal, scene, safety, history }: { goal: string; scene: Scene; safety: SceneSafety; history: string[] },
  config: ReturnType<typeof desktopStepConfig>,
): OvixAsk => {
  const windows = scene.windows.flatMap((it, at): Option[] =>
    safety.windows[at]!.offerable ? [[at, windowText(it)]] : [],
  );
  const elements = scene.elements.flatMap((it, at): Option[] =>
    safety.elements[at]!.offerable ? [[at, elementText(it)]] : [],
  );
  const others = windows.filter(([at]) => scene.windows[at]!.id !== scene.active?.id);
  const [canSwitch, canClick] = [others.length > 0, elements.length > 0];
  const gates: OvixGates = {
    goal_reached: { minNoul: config.tauGoal },
    is_blocked: { minNoul: config.tauBlocked },
    action_kind: {
      guard: {
        type: 'needs_typing',
        read_again: null,
        give_up: null,
        ...(canSwitch && { activate_window: 'window_fits' }),
        ...(canClick && { click: 'reachable' }),
      },
      fallbackLabels: DESKTOP_FALLBACK_ACTION_LABELS,
    },
    ...(canSwitch && { which_window: { guard: 'window_fits' } }),
    ...(canClick && { which_element: { guard: 'reachable' } }),
  };
  const state = {
    goal: peerText(goal, MAX_GOAL_CHARS),
    active_window: mayLookInto(scene.active) ? peerText(scene.active.title, MAX_TITLE_CHARS) : null,
    windows: windows.map((option) => option.join(': ')),
    windows_withheld: scene.windows.length - windows.length,
    elements: elements.map((option) => option.join(': ')),
    elements_withheld: scene.elements.length - elements.length,
    accessibility: scene.elementsUnavailable ? 'unavailable — window level only' : 'available',
    history: history.slice(-MAX_HISTORY),
  };
  return { label: 'computer_step', questions: questionsFor(others, elements), gates, state, ...askSettings(config) };
};
