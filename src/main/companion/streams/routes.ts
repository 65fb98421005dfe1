/** Live pictures as MJPEG, which a plain image element shows. */
import type { ServerResponse } from 'node:http';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import type { StateView } from '../../state/index.ts';
import { clampQuery, requireRecord, routeTable } from '../http.ts';
import type { StreamServices } from './provider.ts';
import { type DisplayCaptureSessions, JPEG_QUALITY, type Viewer } from './sessions.ts';

/** Each stream costs one capture at every tick. */
const MAX_CONCURRENT_STREAMS = 4;
const [DEFAULT_STREAM_FPS, MIN_STREAM_FPS, MAX_STREAM_FPS] = [4, 1, 8];
const [DEFAULT_STREAM_WIDTH, MIN_STREAM_WIDTH, MAX_STREAM_WIDTH] = [1280, 160, 1920];

/** Sends frames until the source or the response ends. */
const play = (response: ServerResponse, sourceId: string, fps: number, grab: () => Promise<Buffer | null>) => {
  response.writeHead(200, {
    'Content-Type': 'multipart/x-mixed-replace; boundary=frame',
    'Cache-Control': 'private, no-store',
    Pragma: 'no-cache',
    Connection: 'close',
  });
  let isCapturing = false;
  const tick = async () => {
    // A slow capture or a slow reader lowers the rate: nothing piles up.
    if (isCapturing || response.writableNeedDrain || response.writableEnded) return;
    isCapturing = true;
    const frame = await grab().catch((error: Error) => {
      console.warn(`[saas-bridge] stream ${sourceId} stopped: ${error.message}`);
      return null;
    });
    isCapturing = false;
    if (!frame?.length) return finish(response);
    const head = `--frame\r\nContent-Type: image/jpeg\r\nContent-Length: ${frame.length}\r\n\r\n`;
    if (!response.writableEnded) response.write(Buffer.concat([Buffer.from(head), frame, Buffer.from('\r\n')]));
  };
  const timer = setInterval(() => void tick(), Math.round(1000 / fps));
  response.on('close', () => clearInterval(timer));
  void tick();
};

const finish = (response: ServerResponse) => {
  if (response.headersSent && !response.writableEnded) response.end('--frame--\r\n');
};

export const streamRoutes = (
  snapshot: () => StateView,
  capturePane: StreamServices['capturePane'],
  displays: DisplayCaptureSessions,
) => {
  const streams = new Set<ServerResponse>();

  const paneSources = () =>
    snapshot()
      .panes.filter(({ engine, closedAt }) => engine === 'browser' && closedAt === null)
      .map(({ id: paneId, label }) => ({ id: `pane:${paneId}`, kind: 'browser-pane', label, paneId }));

  /** What will give the source's frames. A pane needs no listing of the desktop. */
  const findSource = async (sourceId: string): Promise<() => Promise<Viewer | null>> => {
    if (sourceId.startsWith('pane:')) {
      const { paneId } = requireRecord('Stream source', paneSources(), sourceId);
      return async () => ({ grab: (width) => capturePane(paneId, width, JPEG_QUALITY), release: () => {} });
    }
    const source = requireRecord('Stream source', await displays.listSources(), sourceId);
    return () => displays.acquire(source);
  };

  const routes = routeTable({
    'GET /api/stream/sources': async () => {
      const found = (await displays.listSources()).map(({ id, capture, label }) => ({ id, kind: capture.kind, label }));
      return { sources: [...paneSources(), ...found] };
    },
    'GET /api/stream/*.mjpeg': async ({ response, query }, sourceId) => {
      const closed = new Promise((resolve) => response.on('close', resolve));
      const acquire = await findSource(sourceId);
      if (response.closed) return;
      if (streams.size >= MAX_CONCURRENT_STREAMS) {
        const message = `Too many live streams (${MAX_CONCURRENT_STREAMS} at a time) — close one and retry.`;
        throw new SaasBridgeError(429, 'TOO_MANY_STREAMS', message);
      }
      // The place is taken before the wait for the capture, and given back however the response ends.
      streams.add(response);
      void closed.then(() => streams.delete(response));
      const viewer = await acquire();
      if (!viewer) {
        const message = `Screen capture for "${sourceId}" was not granted or the source is gone.`;
        throw new SaasBridgeError(503, 'STREAM_UNAVAILABLE', message);
      }
      void closed.then(() => viewer.release());
      const width = clampQuery(query.get('width'), DEFAULT_STREAM_WIDTH, MIN_STREAM_WIDTH, MAX_STREAM_WIDTH);
      const fps = clampQuery(query.get('fps'), DEFAULT_STREAM_FPS, MIN_STREAM_FPS, MAX_STREAM_FPS);
      if (!response.closed) play(response, sourceId, fps, () => viewer.grab(width));
    },
  });

  const stop = () => {
    streams.forEach(finish);
    return displays.close();
  };
  return { routes, stop };
};
