import { jsonIn, type Reply, type Script } from './modelServer.ts';
import { type RealOptions, startWithRealClis } from './fixture.ts';

const BRIEF = 'Do as the test says';

/** A running mission whose maestro calls the tools that the test names. The script is that of all other agents. */
export const leadByHand = async (script: Script, options?: RealOptions) => {
  let order = Promise.withResolvers<Reply>();
  let result = Promise.withResolvers<any>();
  const real = await startWithRealClis(async (request) => {
    if (!request.prompts.some((prompt) => prompt.includes(BRIEF))) return script(request);
    if (request.results.length > 0) result.resolve(jsonIn(request.results.at(-1)!.split('\n\n')[0]!));
    const reply = await order.promise;
    order = Promise.withResolvers();
    return reply;
  }, options);
  const { showCockpit, call, workspaceId } = real;
  await call('settings.set', { maestro: 'claude-code' });
  const mission = await call('mission.create', { workspaceId, mode: 'squad', squadId: 'app-factory', brief: BRIEF });
  await call('mission.start', mission.id);
  await showCockpit();

  const tool = (name: string, args: object): Promise<any> => {
    result = Promise.withResolvers();
    order.resolve({ call: name, args });
    return result.promise;
  };
  return { ...real, tool };
};
