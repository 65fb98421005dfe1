/** Asks the gateway behind our own agent CLI for the user's credits, and for what its models can hold. */
import { EvuUsageSummary } from '@halvek/shared/domain/subscriptionUsage';
import { z } from 'zod';
import { DomainError } from '../common/domainError.ts';

export interface EvuGatewayCredentials {
  agentKey: string;
  deviceId: string;
  gatewayUrl: string;
}

const HTTP_TIMEOUT_MS = 8000;

export class EvuUsageError extends DomainError {}

interface GatewayDeps {
  fetch?: typeof fetch;
}

const ask = (path: string, credentials: EvuGatewayCredentials, { fetch = globalThis.fetch }: GatewayDeps) =>
  fetch(credentials.gatewayUrl + path, {
    headers: {
      Authorization: `Bearer ${credentials.agentKey}`,
      'X-EVU-Device-Id': credentials.deviceId,
      Accept: 'application/json',
    },
    signal: AbortSignal.timeout(HTTP_TIMEOUT_MS),
  });

const Refusal = z.object({
  code: z.string().optional().catch(undefined),
  message: z.string().optional().catch(undefined),
});

/** Rejects with an `EvuUsageError`. */
export const fetchEvuUsageSummary = async (
  credentials: EvuGatewayCredentials,
  deps: GatewayDeps = {},
): Promise<EvuUsageSummary> => {
  let response: Response;
  try {
    response = await ask('/v1/usage/summary', credentials, deps);
  } catch (error) {
    const message = `Evu gateway unreachable (${credentials.gatewayUrl}): ${(error as Error).message}`;
    throw new EvuUsageError('GATEWAY_UNREACHABLE', message, { cause: error });
  }
  const body: unknown = await response.json().catch(() => null);
  if (!response.ok) {
    const { code, message } = Refusal.safeParse(body).data ?? {};
    throw new EvuUsageError(
      code ?? `HTTP_${response.status}`,
      message ?? `usage summary request failed (${response.status})`,
    );
  }
  const summary = EvuUsageSummary.safeParse(body);
  if (summary.success) return summary.data;
  throw new EvuUsageError('VALIDATION_ERROR', 'Evu gateway usage summary did not match the frozen §5.7 shape.');
};

const ModelList = z.object({ data: z.array(z.unknown()) });
const ModelWindow = z.object({ id: z.string(), context_window: z.number().positive() });

/** The context window of each model, in tokens. Empty when the gateway does not say; never rejects. */
export const fetchEvuModelWindows = async (
  credentials: EvuGatewayCredentials,
  deps: GatewayDeps = {},
): Promise<Record<string, number>> => {
  try {
    const response = await ask('/v1/models', credentials, deps);
    const { data } = ModelList.parse(response.ok ? await response.json() : null);
    const models = data.flatMap((model) => ModelWindow.safeParse(model).data ?? []);
    return Object.fromEntries(models.map((model) => [model.id, Math.floor(model.context_window)]));
  } catch {
    return {};
  }
};
