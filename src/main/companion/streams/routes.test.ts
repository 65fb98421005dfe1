import { afterEach, expect, test, vi } from 'vitest';
import { type DisplayCapture, openDisplayCapture } from '../../../runtime/displayCapture.ts';
import { aPane } from '../../state/testing.ts';
import { testBridge } from '../testing.ts';

vi.mock('../../../runtime/displayCapture.ts'); // the real one is tried on a real screen, in the companion's road

afterEach(() => vi.useRealTimers());

const SCREEN = 'GET /api/stream/screen%3A0%3A0.mjpeg';

const watching = async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  const capture = {
    grab: vi.fn<DisplayCapture['grab']>(async () => ({ bytes: Buffer.from('screen'), width: 1, height: 1 })),
    close: vi.fn<DisplayCapture['close']>(async () => {}),
  };
  const opening = Promise.withResolvers<DisplayCapture>();
  const open = vi.mocked(openDisplayCapture).mockReset().mockReturnValue(opening.promise);
  const capturePane = vi.fn<() => Promise<Buffer | null>>(async () => null);
  const bridge = await testBridge(
    { panes: [aPane({ id: 'web', engine: 'browser' }), aPane()] },
    { streams: { capturePane, countScreens: async () => 1, listWindows: async () => [{ id: '7', title: 'Notes' }] } },
  );
  const closesSoon = () =>
    vi.waitUntil(() => vi.advanceTimersByTime(5000) && capture.close.mock.calls.length === 1, 15_000);
  return { ...bridge, capture, opening, open, capturePane, closesSoon };
};

test('a pane is shown frame by frame until it is closed', async () => {
  const { ask, request, capturePane } = await watching();
  expect((await ask('GET /api/stream/sources')).data.sources).toEqual([
    { id: 'pane:web', kind: 'browser-pane', label: 'pane-811', paneId: 'web' },
    { id: 'screen:0:0', kind: 'screen', label: 'Entire screen' },
    { id: 'window:7:0', kind: 'window', label: 'Notes' },
  ]);
  expect((await ask('GET /api/stream/pane:p1.mjpeg')).message).toBe('Stream source "pane:p1" does not exist.');
  capturePane.mockResolvedValueOnce(Buffer.from('one')).mockResolvedValueOnce(null);
  expect(await (await request('GET /api/stream/pane:web.mjpeg?fps=100&width=50')).text()).toBe(
    '--frame\r\nContent-Type: image/jpeg\r\nContent-Length: 3\r\n\r\none\r\n--frame--\r\n',
  );
  expect(capturePane).toHaveBeenCalledWith('web', 160, 60);
});

test('of ten requests at once four stream, from one capture that ends after the last of them', async () => {
  const { request, capture, opening, open, closesSoon } = await watching();
  const statuses: number[] = [];
  const all = Array.from({ length: 10 }, async () => {
    const response = await request(SCREEN);
    statuses.push(response.status);
    return response;
  });
  await expect.poll(() => statuses).toEqual(Array(6).fill(429));
  opening.resolve(capture);
  const [last, ...others] = (await Promise.all(all)).filter(({ ok }) => ok);
  for (const { body } of others) await body!.cancel();
  await vi.waitUntil(async () => (await request('GET /api/stream/pane:web.mjpeg')).ok, 15_000);
  vi.advanceTimersByTime(5000);
  expect([others.length, open.mock.calls.length, capture.close.mock.calls.length]).toEqual([3, 1, 0]);
  await last!.body!.cancel();
  await closesSoon();
});

test('nothing stays captured for one who has left during the wait', async () => {
  const { request, capture, opening, open, closesSoon } = await watching();
  const leaving = new AbortController();
  const asked = request(SCREEN, { signal: leaving.signal }).catch(() => {});
  await expect.poll(() => open).toHaveBeenCalled();
  leaving.abort();
  await asked;
  opening.resolve(capture);
  await closesSoon();
});

test('a capture that is refused or has ended gives its place back, and is tried anew', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { ask, request, capture, open } = await watching();
  open.mockRejectedValue(new Error('Denied'));
  for (let tries = 0; tries < 5; tries++) expect((await ask(SCREEN)).code).toBe('STREAM_UNAVAILABLE');
  open.mockResolvedValue(capture);
  capture.grab.mockResolvedValue(null);
  expect(await (await request(SCREEN)).text()).toBe('--frame--\r\n');
  expect(capture.close).toHaveBeenCalledOnce();
});
