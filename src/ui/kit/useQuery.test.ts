import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { useQuery } from './useQuery.ts';

test('a query keeps what it has through a failure, and drops answers that come too late', async () => {
  const requests: PromiseWithResolvers<string>[] = [];
  const fetcher = () => requests[requests.push(Promise.withResolvers()) - 1]!.promise;
  const { result, rerender } = renderHook(({ key, rev }) => useQuery(key, fetcher, rev), {
    initialProps: { key: 'a', rev: 0 },
  });
  const answer = (number: number, text: string) => act(async () => requests[number]!.resolve(text));

  for (const rev of [1, 2, 3]) rerender({ key: 'a', rev });
  await answer(1, 'second');
  await answer(0, 'first');
  await act(async () => requests[2]!.reject(new Error('[BUSY] Not now.')));
  expect(result.current).toMatchObject({ data: 'second', error: { code: 'BUSY' } });

  rerender({ key: 'b', rev: 3 });
  await answer(3, 'of the old key');
  expect(result.current).toMatchObject({ data: null, error: null, loading: true });
  await answer(4, 'new');
  expect(result.current.data).toBe('new');
});
