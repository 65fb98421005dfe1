import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { OutputSniffer } from '../../src/main/companion/preview/sniff.ts';
import { startBridgeStack } from '../../src/main/companion/stack.ts';
import { chattingState } from '../../src/main/missionChat/testing.ts';
import { stripAnsi } from '../../src/main/panes/detect.ts';
import { RemoteRpcRouter } from '../../src/main/phone/rpc/router.ts';
import { RemotePeerSession } from '../../src/main/phone/rpc/session.ts';
import { RemoteVault } from '../../src/main/phone/vault.ts';
import { open, seal } from '../../src/main/phone/wire/box.ts';
import { RemoteReplayGuard } from '../../src/main/phone/wire/replayGuard.ts';
import { aCard, aMission } from '../../src/main/state/testing.ts';
import { Secrets } from '../../src/runtime/secrets.ts';
import { compare, compareCalls, type Comparison, timed } from './compare.ts';

/** Against a bare server that serialises the same state. */
const snapshot = async (): Promise<Comparison> => {
  const { state, chat, listen } = chattingState({
    missions: [aMission()],
    boardCards: Array.from({ length: 5000 }, (_, n) => aCard({ id: `c${n}`, order: n })),
  });
  const streams = { capturePane: async () => null, countScreens: async () => 0 };
  const { bridge } = await startBridgeStack(
    { state, chat, listen, streams, version: '1', origins: undefined, usualPort: 0 },
    { port: 0, token: 't' },
  );
  const bare = createServer((_request, response) => response.end(JSON.stringify(state.get())));
  await once(bare.listen(0, '127.0.0.1'), 'listening');
  const get = async (port: number) => (await fetch(`http://127.0.0.1:${port}/api/snapshot?token=t`)).arrayBuffer();
  return compareCalls(
    () => get(bridge.port),
    () => get((bare.address() as AddressInfo).port),
    100,
  );
};

/** Against taking the colours out of it. */
const detector = (): Promise<Comparison> => {
  const line = (n: number) =>
    `\x1b[2mdist/\x1b[22m\x1b[36massets/${n % 20 ? 'chunk' : 'import'}-${n}.js\x1b[39m \x1b[1m${n % 97}.25 kB\x1b[22m\r\n`;
  const output = Array.from({ length: 280_000 }, (_, n) => line(n)).join('');
  const chunks = output.match(/.{1,4096}/gs)!;
  const sniffer = new OutputSniffer();
  return compare(
    () => timed(() => chunks.forEach((chunk) => sniffer.read(chunk))),
    () => timed(() => chunks.forEach(stripAnsi)),
  );
};

/** Against opening its 40 boxes. */
const upload = async (): Promise<Comparison> => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-bench-'));
  const vault = await RemoteVault.open(`${folder}/vault`, new Secrets(randomBytes(32), false));
  const trust = { onHello: () => {}, onTrustRejected: () => {}, persistReplay: () => vault.save() };
  const router = new RemoteRpcRouter(chattingState({}), { desktopName: 'a', appVersion: '1' }, trust);
  const [sharedKey, sid, data] = [randomBytes(32), randomBytes(16), randomBytes(2 ** 18).toString('base64url')];

  const prepare = () => {
    const known = { id: randomUUID(), phonePublicKey: '', sharedKey, qn: sid, pending: null };
    const phone = new RemotePeerSession({ ...known, guard: new RemoteReplayGuard(), send: () => {} });
    const uploadId = phone.uploads.begin({ name: 'a', mime: 'image/png', kind: 'image', size: 40 * 2 ** 18 });
    const boxes = Array.from({ length: 40 }, (_, index) => {
      const body = { k: 'req', id: 'r', m: 'upload.chunk', p: { uploadId, index, data } };
      const envelope = { v: 1, sid: sid.toString('base64url'), seq: index + 1, ts: Date.now(), dir: 'm2d', body };
      return seal(sharedKey, Buffer.from(JSON.stringify(envelope)));
    });
    return { phone, boxes };
  };
  const { boxes: same } = prepare();
  const result = await compare(
    () => {
      const { phone, boxes } = prepare();
      return timed(() => {
        for (const box of boxes) router.handleRelay(phone, box);
        return phone.admitting;
      });
    },
    () => timed(() => same.forEach((box) => open(sharedKey, box))),
  );
  rmSync(folder, { recursive: true });
  return result;
};

export const companion = async () => ({
  snapshot: await snapshot(),
  detector: await detector(),
  upload: await upload(),
});
