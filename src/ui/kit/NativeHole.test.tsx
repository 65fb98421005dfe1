import { act, cleanup, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useNativeViewSuspension } from '../store/nativeViews.ts';
import { NativeHole, type ReportBounds } from './NativeHole.tsx';

const boxes: Record<string, [x: number, y: number, width: number, height: number]> = {};
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function box(this: Element) {
    return new DOMRect(...(boxes[this.classList.contains('browser-hole') ? 'hole' : 'grid'] ?? []));
  });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a web page is shown where its hole can be seen, and hides under menus and at the end', () => {
  boxes.grid = [0, 100, 800, 500];
  boxes.hole = [10, 400.6, 300, 400];
  const reports: string[] = [];
  const report: ReportBounds = ({ x, y, width, height }, visible) =>
    void reports.push(`${[x, y, width, height].map(Math.round).join()} ${visible}`);
  const seen = () => reports.splice(0);
  const { unmount } = render(
    <div style={{ overflow: 'auto' }}>
      <NativeHole report={report} />
    </div>,
  );
  expect(seen()).toEqual(['10,401,300,199 true']); // the grid has scrolled the rest away

  vi.advanceTimersByTime(900);
  expect(seen()).toEqual([]);
  boxes.hole = [10, 300, 300, 200];
  vi.advanceTimersByTime(300);
  expect(seen()).toEqual(['10,300,300,200 true']);

  act(() => useNativeViewSuspension.getState().hold('menu'));
  expect(seen()).toEqual(['10,300,300,200 false', '10,300,300,200 false']);
  act(() => useNativeViewSuspension.getState().release('menu'));
  expect(seen()).toEqual(['10,300,300,200 false', '10,300,300,200 true']);

  boxes.hole = [0, 0, 0, 0]; // another tab of the cockpit shows
  vi.advanceTimersByTime(300);
  expect(seen()).toHaveLength(1);
  unmount();
  expect(seen()).toEqual(['10,300,300,200 false']);
});
