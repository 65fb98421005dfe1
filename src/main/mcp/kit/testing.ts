/** A family of tools over a state for tests. */
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { testState } from '../../state/testing.ts';
import { attachSupervision } from '../../supervision/supervision.ts';
import type { ToolCallContext, ToolDefinition } from '../tool.ts';
import { createToolKit, type ToolKit } from './index.ts';
import { answeringRefusals } from './refusal.ts';
import type { ToolServices } from './services.ts';
import { handingOverMessages } from './unheard.ts';

export * from '../../state/testRecords.ts';

/** `call` checks the arguments and returns the result, refusals too. Its caller is the maestro of mission "m1". */
export const testTools = (
  family: (kit: ToolKit) => readonly ToolDefinition[],
  fields: Partial<AppSnapshot> = {},
  services: ToolServices = {},
  options?: Parameters<typeof testState>[1],
) => {
  const harness = testState(fields, options);
  attachSupervision(harness.state, () => []);
  const tools = new Map(
    family(createToolKit(harness.state, services))
      .map(answeringRefusals)
      .map(handingOverMessages(harness.state))
      .map((tool) => [tool.name, tool]),
  );
  const call = async (name: string, args: unknown = {}, caller: Partial<ToolCallContext> = { missionId: 'm1' }) => {
    const tool = tools.get(name);
    if (!tool) throw new Error(`no tool ${name}`);
    const context = { caller: 'maestro', missionId: null, paneId: null, botId: null, server: null, ...caller } as const;
    return (await tool.handler(tool.input.parse(args), context)) as Record<string, any>;
  };
  return { ...harness, call };
};

/** The caller of a tool that runs in a pane. */
export const pilot = (paneId: string): Partial<ToolCallContext> => ({ caller: 'pilot', paneId });
