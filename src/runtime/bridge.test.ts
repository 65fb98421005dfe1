import { expect, test, vi } from 'vitest';
import { Bridge, type BridgeOptions } from './bridge.ts';
import { Session } from './connection.ts';

test('a page that crashes in the middle of a long message does not spoil the first one of the next', async () => {
  const onReturned = vi.fn<() => void>();
  const page = new Session(async () => ({}) as never);
  await new Bridge({ onReturned } as unknown as BridgeOptions).open(page, 'main');
  const load = (id: number) =>
    page.emit('Runtime.executionContextCreated', {
      context: { id, origin: '', name: '', uniqueId: `${id}`, auxData: { frameId: 'main', isDefault: true } },
    });
  const post = (executionContextId: number, payload: string) =>
    page.emit('Runtime.bindingCalled', { name: 'postToMain', payload, executionContextId });
  load(1);
  post(1, '+{"id":1,"channel":"attachment:saveData","input":"AAAA');
  load(2);
  post(2, ' {"returned":true}');
  expect(onReturned).toHaveBeenCalledOnce();
});

test('a reply with long lists arrives whole, whatever else is in it', async () => {
  const reply = {
    ok: true,
    data: {
      none: [],
      one: [null],
      cards: Array.from({ length: 120 }, (_, id) => ({ id, title: 'É → 🌍'.repeat(id) })),
    },
    empty: {},
    'a "name"': null,
    left: undefined,
  };
  const written: Buffer[] = [];
  const response = { write: (piece: Buffer | string) => written.push(Buffer.from(piece as string)) };
  const server = { stream: async () => response };
  const page = new Session(async () => ({}) as never);
  const options = { server, answer: () => reply, rowwise: ['all'] } as unknown as BridgeOptions;
  await new Bridge(options).open(page, 'main');
  page.emit('Runtime.executionContextCreated', {
    context: { id: 1, origin: '', name: '', uniqueId: '1', auxData: { frameId: 'main', isDefault: true } },
  });
  const payload = ` ${JSON.stringify({ stream: '1', id: 7, channel: 'all' })}`;
  page.emit('Runtime.bindingCalled', { name: 'postToMain', payload, executionContextId: 1 });
  await vi.waitFor(() => expect(Buffer.concat(written).at(-1)).toBe(10));
  expect(Buffer.concat(written).toString()).toBe(`${JSON.stringify({ id: 7, rows: reply })}\n`);
});
