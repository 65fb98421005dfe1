import { z } from 'zod';

const off = () => z.boolean().default(false);

/** Meant as a switch for each capability of the decision engine. They are stored with the settings, but nothing reads them. */
export const OvixFlags = z.object({
  modelRouting: off(),
  agentRouting: off(),
  contextRouting: off(),
  memoryRouting: off(),
  stuckDetection: off(),
  adaptiveRetry: off(),
  qualityGate: off(),
  conflictDetection: off(),
  adaptiveParallelism: off(),
  budgetOptimization: off(),
  historicalRouting: off(),
  decisionTrace: off(),
});
export type OvixFlags = z.infer<typeof OvixFlags>;

export const OvixCapability = OvixFlags.keyof();
export type OvixCapability = z.infer<typeof OvixCapability>;
