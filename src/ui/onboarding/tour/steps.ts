/** What the guided tour shows, in its order. */
import type { AppScreen } from '../../store/app.ts';

export type Placement = 'center' | 'top' | 'bottom' | 'left' | 'right';

interface Step {
  id: string;
  /** The `data-tour` of the element that it points at. */
  anchor?: string;
  screen: AppScreen;
  placement: Placement;
  /** Left out while its element is not there. */
  optional?: boolean;
}

export const TOUR_STEPS = [
  { id: 'welcome', screen: 'cockpit', placement: 'center' },
  { id: 'workspace-bar', anchor: 'workspace-bar', screen: 'cockpit', placement: 'bottom' },
  { id: 'mission-sidebar', anchor: 'mission-sidebar', screen: 'cockpit', placement: 'right' },
  { id: 'new-mission', anchor: 'new-mission', screen: 'cockpit', placement: 'right', optional: true },
  { id: 'pane-grid', anchor: 'pane-grid', screen: 'cockpit', placement: 'left' },
  { id: 'mission-board', anchor: 'mission-board', screen: 'cockpit', placement: 'left', optional: true },
  { id: 'cockpit-tabs', anchor: 'cockpit-tabs', screen: 'cockpit', placement: 'bottom', optional: true },
  { id: 'voice-bar', anchor: 'voice-bar', screen: 'cockpit', placement: 'top', optional: true },
  { id: 'settings', anchor: 'settings', screen: 'cockpit', placement: 'bottom' },
  { id: 'finish', screen: 'cockpit', placement: 'center' },
] as const satisfies readonly Step[];
export type TourStepId = (typeof TOUR_STEPS)[number]['id'];
export type TourStep = Step & { id: TourStepId };

export const lastStep = TOUR_STEPS.length - 1;
export const clampStep = (index: number): number => Math.min(lastStep, Math.max(0, Math.trunc(index)));
export const tourStepIndex = (id: TourStepId): number => TOUR_STEPS.findIndex((step) => step.id === id);

export const findTourAnchor = (anchor: string): Element | null =>
  document.querySelector(`[data-tour="${CSS.escape(anchor)}"]`);

/** The nearest step from `index` on that can be shown; -1 when there is none. */
export const resolveStep = (index: number, direction: 1 | -1, screen: AppScreen): number => {
  for (let next = index; next >= 0 && next <= lastStep; next += direction) {
    const step: Step = TOUR_STEPS[next]!;
    const isKnown = step.screen === screen; // elsewhere the element cannot be looked for yet
    if (!step.optional || !step.anchor || !isKnown || findTourAnchor(step.anchor)) return next;
  }
  return -1;
};
