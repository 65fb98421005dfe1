import { randomUUID } from 'node:crypto';
import { z } from 'zod';

/** What opens the maker's own services. It never leaves the main process. */
export const ServiceCredentials = z.object({
  baseUrl: z.string(), // empty: each service's own default
  key: z.string(), // empty: none is set
  deviceId: z.string(), // made once for each installation
});
export type ServiceCredentials = z.infer<typeof ServiceCredentials>;

/** The stored credentials, completed. */
export const completeCredentials = (stored: unknown): ServiceCredentials => {
  const field = (name: string) => {
    const value = (stored as Record<string, unknown> | null | undefined)?.[name];
    return typeof value === 'string' ? value : '';
  };
  return {
    baseUrl: field('baseUrl'),
    key: field('key'),
    deviceId: field('deviceId') || randomUUID(),
  };
};

/** The access key that this start was given. It leaves the environment, which every agent program inherits. */
export const takeAccessKey = (env: NodeJS.ProcessEnv = process.env): string => {
  const key = env.EVU_ACCESS_KEY ?? '';
  delete env.EVU_ACCESS_KEY;
  return key;
};
