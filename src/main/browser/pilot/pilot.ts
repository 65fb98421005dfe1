import type { OvixPort } from '../../ovix/port.ts';
import { automateBudget, runBrowserAutomate } from './automate.ts';
import type { BrowserPilot } from './contract.ts';
import { planMission } from './planner.ts';
import { decideStep, refusal, settleMs } from './step.ts';
import { verify } from './verifier.ts';

export const createBrowserPilot = (ovix: () => OvixPort | null): BrowserPilot => {
  const budget = automateBudget();
  return {
    plan: (request) => decideStep(ovix(), request),
    refusal,
    settleMs,
    async automate({ mission, start, maxSteps = budget.maxSteps }, pane) {
      const steps = await planMission({ mission, start, maxSteps });
      return runBrowserAutomate(steps, pane, (attempt) => verify(ovix(), attempt), budget);
    },
  };
};
