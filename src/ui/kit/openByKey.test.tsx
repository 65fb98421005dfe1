import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { openByKey } from './openByKey.ts';

test('a key that would choose in a closed list opens it, and is left to the open one', () => {
  const open = vi.fn<() => void>();
  HTMLSelectElement.prototype.showPicker = open;
  render(
    <select onKeyDown={openByKey}>
      <option>Lost</option>
    </select>,
  );
  const list = screen.getByRole('combobox');
  const isLeft = (key: string, more = {}, place: Element = list) => fireEvent.keyDown(place, { key, ...more });
  expect(['ArrowDown', 'PageDown', 'End', 'l', 'é'].filter((key) => isLeft(key))).toEqual([]);
  expect(open).toHaveBeenCalledTimes(5);
  expect(['Tab', 'Escape', ' ', 'Enter', 'Shift', 'F5'].every((key) => isLeft(key))).toBe(true);
  expect([isLeft('a', { ctrlKey: true }), isLeft('ArrowDown', {}, screen.getByRole('option'))]).toEqual([true, true]);
  expect(open).toHaveBeenCalledTimes(5);
});
