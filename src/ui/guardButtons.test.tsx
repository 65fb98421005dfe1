import { fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { expect, test } from 'vitest';
import { guardButtons } from './guardButtons.ts';

function Rows() {
  const [names, setNames] = useState(['a', 'b', 'c']);
  const [count, setCount] = useState(0);
  return (
    <form onSubmit={() => setNames([])}>
      {names.map((name) => (
        <button key={name} type="button" onClick={() => setNames(names.filter((other) => other !== name))}>
          {name}
        </button>
      ))}
      <button type="submit">send</button>
      <button type="button" onClick={() => setCount(count + 1)}>
        <i>{`count ${count}`}</i>
      </button>
    </form>
  );
}

test('neither a double click nor a held key presses a button that nobody has seen', () => {
  guardButtons();
  render(<Rows />);
  const press = (name: string, detail: number) => fireEvent.click(screen.getByText(name), { detail });
  const shown = () => screen.getAllByRole('button').map(({ textContent }) => textContent);
  press('a', 1);
  press('b', 2);
  press('send', 3);
  expect(shown()).toEqual(['b', 'c', 'send', 'count 0']);
  press('b', 1);
  press('c', 0); // by the keyboard
  press('count 0', 1);
  press('count 1', 2);
  expect(shown()).toEqual(['send', 'count 2']);

  const isHeard = (repeat: boolean) => fireEvent.keyDown(screen.getByText('send'), { key: 'Enter', repeat });
  expect([isHeard(false), isHeard(true)]).toEqual([true, false]);
});
