/** The running services as companions see them, who may know this machine by another name. */
import type { Host } from '../events.ts';
import { type BridgeRoute, routeTable } from '../http.ts';
import type { RunningService, RunningServicesService } from './services.ts';
import { isLoopback } from './sniff.ts';

const DEBOUNCE_MS = 300;

/** A loopback address under the name by which the client has reached the bridge. */
export const rewriteClientUrl = (text: string, host: Host): string => {
  const url = URL.parse(text);
  const target = URL.parse(`http://${host?.trim() ?? ''}`)?.hostname;
  if (!url || !isLoopback(url.hostname) || !target || isLoopback(target)) return text;
  url.hostname = target;
  return url.href;
};

const pickDefaultServiceId = (services: readonly RunningService[]): string | null =>
  (
    services.find(({ source, kind }) => source === 'declared' && kind === 'web') ??
    services.find(({ status, kind }) => status === 'up' && kind === 'web') ??
    services.find(({ status }) => status === 'up')
  )?.id ?? null;

/** For the mission null, all of them. */
export const buildPreviewPayload = (running: RunningServicesService, missionId: string | null, host: Host) => {
  const services = running
    .list(missionId)
    .map((service) => ({ ...service, clientUrl: rewriteClientUrl(service.url, host) }));
  return { missionId, services, defaultServiceId: pickDefaultServiceId(services) };
};

/** A burst of one mission's changes is published once, after the last. */
export const createPreviewPublisher = (publish: (missionId: string | null) => void) => {
  const timers = new Map<string | null, NodeJS.Timeout>();
  return (missionId: string | null): void => {
    clearTimeout(timers.get(missionId));
    const fire = () => {
      timers.delete(missionId);
      publish(missionId);
    };
    timers.set(missionId, setTimeout(fire, DEBOUNCE_MS).unref());
  };
};

export const previewRoutes = (running: RunningServicesService): BridgeRoute =>
  routeTable({
    'GET /api/preview/services': ({ request, query }) => {
      const missionId = query.get('missionId') || null;
      const { services, defaultServiceId } = buildPreviewPayload(running, missionId, request.headers.host ?? null);
      return { services, defaultServiceId };
    },
  });
