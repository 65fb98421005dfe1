/** Which port the app has: the client of the service, a script, or none. */
import { OvixClient, type OvixClientDeps } from './client/client.ts';
import type { OvixPort } from './port.ts';
import { FakeOvixRuntime } from './scripted/runtime.ts';
import { loadFakeOvixScript } from './scripted/script.ts';

/** A script could decide what is clicked on a page, so no variable brings one into a packaged build. */
export const ovixRuntimeKind = (env: NodeJS.ProcessEnv, packaged: boolean): 'off' | 'fake' | 'client' => {
  if (env.EVU_OVIX_RUNTIME?.toLowerCase() === 'fake') return packaged ? 'off' : 'fake';
  return env.EVU_OVIX === '0' ? 'off' : 'client';
};

/** Fails for a script that cannot be played. */
export const createOvixPort = ({
  env,
  packaged,
  ...deps
}: OvixClientDeps & { env: NodeJS.ProcessEnv; packaged: boolean }): OvixPort | null => {
  const kind = ovixRuntimeKind(env, packaged);
  if (kind === 'off') return null;
  if (kind === 'client') return new OvixClient(deps);
  return new FakeOvixRuntime(env.EVU_OVIX_SCRIPT ? loadFakeOvixScript(env.EVU_OVIX_SCRIPT) : { turns: [] }, deps);
};
