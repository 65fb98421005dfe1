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
