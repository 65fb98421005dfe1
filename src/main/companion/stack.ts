import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { SkillReview } from '@halvek/shared/domain/skillReview';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { MissionChatService } from '../missionChat/chat.ts';
import type { AppState } from '../state/index.ts';
import { parseOrigins } from './access.ts';
import { AuditTrail } from './audit.ts';
import { coreRoutes } from './coreRoutes.ts';
import { EventStream } from './events.ts';
import { activeRoot, fileRoutes } from './files/routes.ts';
import { WorkspaceWatcher } from './files/watcher.ts';
import type { BridgeRoute } from './http.ts';
import { buildPreviewPayload, createPreviewPublisher, previewRoutes } from './preview/routes.ts';
import { RunningServicesService } from './preview/services.ts';
import { SaasBridge } from './server.ts';
import { desktopBackend, listTtlFor, type StreamServices } from './streams/provider.ts';
import { streamRoutes } from './streams/routes.ts';
import { DisplayCaptureSessions } from './streams/sessions.ts';
import { studioRoutes } from './studio/routes.ts';

/** What another capability runs beside the bridge, for as long as that lives. Its routes are asked first. */
export type BridgeExtension = (bridge: {
  /** The real one once it listens. */
  bridgePort: () => number;
  publishSkillReviewUpdate: (missionId: string, skillReview: SkillReview | null) => void;
}) => Promise<{ routes: readonly BridgeRoute[]; stop: () => unknown }>;

export interface StackOptions {
  state: AppState;
  chat: MissionChatService;
  listen: (name: string, listener: Broadcast) => () => void;
  version: string;
  /** Separated by commas. */
  origins: string | undefined;
  /** Where the bridge usually is, also when this one takes another port. */
  usualPort: number;
  streams: StreamServices;
  extension?: BridgeExtension | undefined;
}

export interface StartOptions {
  /** 0: any free one. */
  port: number;
  /** Without one, nobody has full access. */
  token?: string | undefined;
}

/** Starts the bridge with all that serves its routes. `stop` ends all that, but not the bridge itself. */
export const startBridgeStack = async (options: StackOptions, { port, token }: StartOptions) => {
  const { state, chat, version, usualPort } = options;
  const snapshot = () => state.get();
  let bridgePort = usualPort;

  const watcher = new WorkspaceWatcher((paths) => events.send('fs:changed', { paths }));
  const aimWatcher = () => watcher.aim(events.isHeard('fs:changed') ? activeRoot(snapshot()) : null);
  const events: EventStream = new EventStream(aimWatcher);
  const audit = new AuditTrail(snapshot);
  const services: RunningServicesService = new RunningServicesService({
    getPane: (paneId) => state.panes.findPane(paneId),
    screenText: (paneId) => state.panes.screenText(paneId),
    ignorePorts: () => [usualPort, bridgePort],
    onChange: createPreviewPublisher((missionId) =>
      events.sendEach('preview:services', (host) => buildPreviewPayload(services, missionId, host)),
    ),
  });
  const displays = new DisplayCaptureSessions(desktopBackend(options.streams), listTtlFor(process.env));
  const streams = streamRoutes(snapshot, options.streams.capturePane, displays);
  const extension = await options.extension?.({
    bridgePort: () => bridgePort,
    publishSkillReviewUpdate: (missionId, skillReview) =>
      events.send('skill-review:update', { missionId, skillReview }),
  });

  const bridge = new SaasBridge({
    port,
    token,
    origins: parseOrigins(options.origins),
    durably: (answer) => state.durably(answer),
    events,
    routes: [
      ...(extension?.routes ?? []),
      studioRoutes(state, chat),
      previewRoutes(services),
      coreRoutes({
        state,
        version,
        events,
        audit,
        extraSnapshot: (host) => ({ previewServices: buildPreviewPayload(services, null, host).services }),
      }),
      fileRoutes(snapshot),
      streams.routes,
    ],
  });

  const stopHearing = options.listen('companion bridge', (channel, payload) => {
    if (channel === 'state:patch') aimWatcher();
    if (channel === 'pane:event') services.handlePaneEvent(payload as PaneEvent);
    audit.record(channel, payload);
    events.publish(channel, payload);
  });
  const stopChat = chat.onMessage((message) => events.send('mission:message', { message }));
  const stop = async () => {
    stopHearing();
    stopChat();
    services.stop();
    await Promise.all([streams.stop(), extension?.stop()]);
  };

  try {
    await bridge.start();
  } catch (error) {
    await stop();
    throw error;
  }
  bridgePort = bridge.port;
  return { bridge, services, stop };
};
export type BridgeStack = Awaited<ReturnType<typeof startBridgeStack>>;
