import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useRef, useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import {
  Button,
  Choice,
  Dialog,
  Markdown,
  MenuButton,
  MenuItem,
  openLink,
  parseBrowserError,
  RequestButton,
  useDismiss,
} from './index.ts';
import { explainCutTexts } from './cutTexts.ts';
import { createSendQueue } from './sendQueue.ts';
import { useNativeViewSuspension } from '../store/nativeViews.ts';

afterEach(cleanup);
const focused = () => document.activeElement?.textContent;
const press = (key: string, more = {}) => fireEvent.keyDown(document.activeElement!, { key, ...more });

test('a blocked button can be reached and says why, but does nothing', () => {
  const onClick = vi.fn<() => void>();
  const onSubmit = vi.fn<() => void>();
  render(
    <form onSubmit={onSubmit}>
      <Button type="submit" onClick={onClick} disabledReason="Open a workspace first">
        Start
      </Button>
    </form>,
  );
  const button = screen.getByRole('button');
  button.focus();
  fireEvent.click(button);
  expect(focused()).toBe('Start');
  expect(document.getElementById(button.getAttribute('aria-describedby')!)?.textContent).toBe('Open a workspace first');
  expect(onClick).not.toHaveBeenCalled();
  expect(onSubmit).not.toHaveBeenCalled();
});

test('a request is made once at a time, and says below its button why it was refused', async () => {
  const { promise, reject } = Promise.withResolvers<void>();
  const request = vi.fn<() => Promise<void>>().mockReturnValue(promise);
  render(
    <RequestButton icon={<i data-testid="bin" />} request={request}>
      Delete
    </RequestButton>,
  );
  const button = screen.getByRole('button', { name: 'Delete' });
  fireEvent.click(button);
  fireEvent.click(button);
  expect(request).toHaveBeenCalledOnce();
  expect([button.getAttribute('aria-busy'), screen.queryByTestId('bin')]).toEqual(['true', null]);
  await act(async () => reject(new Error('[MISSION_RUNNING] End it first.')));
  expect(screen.getByRole('alert').textContent).toBe('End it first.');
  expect(screen.getByTestId('bin')).toBeTruthy();
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(screen.queryByRole('alert')).toBeNull();
});

test('a dialog keeps the focus inside, and closes by Escape and backdrop unless it is busy', () => {
  const onClose = vi.fn<() => void>();
  const dialog = (busy: boolean) => (
    <Dialog title="Delete?" onClose={onClose} busy={busy} footer={<Button disabled={busy}>Delete</Button>}>
      <input aria-label="why" />
    </Dialog>
  );
  const { rerender } = render(dialog(false));
  const close = screen.getByRole('button', { name: 'Close' });
  expect(document.activeElement).toBe(close);
  press('Tab', { shiftKey: true });
  expect(focused()).toBe('Delete');
  press('Tab');
  expect(document.activeElement).toBe(close);

  press('Escape');
  const panel = screen.getByRole('dialog');
  fireEvent.mouseDown(panel);
  expect(onClose).toHaveBeenCalledTimes(1);
  fireEvent.mouseDown(panel.parentElement!);
  expect(onClose).toHaveBeenCalledTimes(2);

  rerender(dialog(true));
  screen.getByLabelText('why').focus();
  press('Tab', { shiftKey: true }); // the only one left that can have the focus
  press('Escape');
  fireEvent.mouseDown(panel.parentElement!);
  expect(document.activeElement).toBe(screen.getByLabelText('why'));
  expect(onClose).toHaveBeenCalledTimes(2);
});

test('a closed dialog gives the focus back, also when a button that was disabled has lost it', () => {
  function Page() {
    const [isOpen, setOpen] = useState(false);
    return (
      <>
        <Button onClick={() => setOpen(true)}>Delete…</Button>
        {isOpen && (
          <Dialog title="Delete?" onClose={() => setOpen(false)}>
            Really?
          </Dialog>
        )}
      </>
    );
  }
  render(<Page />);
  const opener = screen.getByRole('button');
  opener.focus();
  fireEvent.click(opener);
  (document.activeElement as HTMLElement).blur();
  press('Escape');
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(document.activeElement).toBe(opener);
});

test('a press beside a dialog closes it, but not once something was written there', () => {
  const onClose = vi.fn<() => void>();
  render(
    <Dialog title="New schedule" onClose={onClose}>
      <textarea />
    </Dialog>,
  );
  const pressBeside = () => fireEvent.mouseDown(screen.getByRole('dialog').parentElement!);
  pressBeside();
  expect(onClose).toHaveBeenCalledTimes(1);
  fireEvent.input(screen.getByRole('textbox'), { target: { value: 'Each morning, read' } });
  pressBeside();
  expect(onClose).toHaveBeenCalledTimes(1);
  press('Escape');
  expect(onClose).toHaveBeenCalledTimes(2);
});

test('Escape closes the topmost menu alone, and no agent hears of it', () => {
  const closed: string[] = [];
  function Popover({ name }: { name: string }) {
    const ref = useRef<HTMLDivElement>(null);
    const [open, setOpen] = useState(true);
    useDismiss(ref, open, (reason) => {
      closed.push(`${name} ${reason}`);
      setOpen(false);
    });
    return <div ref={ref}>{name}</div>;
  }
  const terminal = vi.fn<() => void>();
  render(
    <>
      <Popover name="usage" />
      <Popover name="menu" />
      <textarea onKeyDown={terminal} />
    </>,
  );
  screen.getByRole('textbox').focus();
  press('Escape');
  expect(closed).toEqual(['menu escape']);
  fireEvent.mouseDown(screen.getByText('usage'));
  expect(closed).toHaveLength(1);
  fireEvent.mouseDown(screen.getByRole('textbox'));
  expect(closed).toEqual(['menu escape', 'usage outside']);
  expect(terminal).not.toHaveBeenCalled();
  press('Escape');
  expect(terminal).toHaveBeenCalledOnce();
});

test('a menu is worked by arrows, hides web pages while it is open, and gives the focus back', () => {
  const onPick = vi.fn<() => void>();
  render(
    <MenuButton label="New pane in…" icon="v">
      <MenuItem>Opus</MenuItem>
      <MenuItem disabled>Sonnet</MenuItem>
      <MenuItem onClick={onPick}>Haiku</MenuItem>
    </MenuButton>,
  );
  const opener = screen.getByRole('button');
  const holders = () => Object.keys(useNativeViewSuspension.getState().holders).length;
  fireEvent.click(opener);
  expect([focused(), holders()]).toEqual(['Opus', 1]);
  press('ArrowDown');
  expect(focused()).toBe('Haiku');
  fireEvent.click(document.activeElement!);
  expect(onPick).toHaveBeenCalledOnce();
  expect([screen.queryByRole('menu'), document.activeElement, holders()]).toEqual([null, opener, 0]);
});

test('a text that is cut is whole in its tooltip, for as long as the pointer is there', () => {
  explainCutTexts();
  render(
    <>
      <p className="cut">A long name</p>
      <p className="cut">Ana</p>
      <p className="cut" title="/home/ana">
        ~
      </p>
    </>,
  );
  const [long, short, path] = document.querySelectorAll('p');
  for (const element of [long!, path!]) Object.defineProperty(element, 'scrollWidth', { value: 100 });
  const titles = [long!, short!, path!].map((element) => {
    fireEvent.pointerOver(element);
    return element.title;
  });
  expect(titles).toEqual(['A long name', '', '/home/ana']);
  expect(long!.title).toBe('');
});

test('a choice is one stop, and its arrows choose', () => {
  const onChange = vi.fn<(value: string) => void>();
  const options = ['low', 'medium', 'high'].map((value) => ({ value, label: value, disabled: value === 'medium' }));
  render(<Choice label="Effort" options={options} value="low" onChange={onChange} />);
  expect(screen.getAllByRole('radio').map((radio) => radio.tabIndex)).toEqual([0, -1, -1]);
  screen.getByText('low').focus();
  press('ArrowRight');
  expect([focused(), onChange.mock.calls]).toEqual(['high', [['high']]]);
});

test('what is on its way is not sent again, and only that leaves the field', () => {
  const queue = createSendQueue();
  expect(queue.take('fix the bug')).toBe('fix the bug');
  expect(queue.take('fix the bug')).toBeNull();
  expect(queue.take('fix the bug, then test')).toBe(', then test');
  const typed = 'fix the bug, then test and';
  expect(queue.settle(', then test')(typed)).toBe('fix the bug and');
  expect(queue.settle('fix the bug')('fix the bug and')).toBe(' and');
  expect(queue.take('fix the bug')).toBe('fix the bug'); // refused, or simply said again
  expect(queue.settle('fix the bug')('something else')).toBe('something else');
});

test.each([
  ['[NO_APP_URL] Enter one.', 'NO_APP_URL', 'Enter one.'],
  ['[evolution/not_found] two\nlines', 'evolution/not_found', 'two\nlines'],
  ['[BAD_INPUT]', 'BAD_INPUT', ''],
  [' [A] b', 'UNKNOWN', ' [A] b'],
  ['[not a code] b', 'UNKNOWN', '[not a code] b'],
])('the failure %j is read', (text, code, message) => {
  expect(parseBrowserError(new Error(text))).toEqual({ code, message });
});

test('only web addresses leave the app', () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  for (const url of ['', '/a', 'javascript:alert(1)', 'file:///etc/passwd', 'mailto:a@b.c']) openLink(url);
  expect(open).not.toHaveBeenCalled();
  render(<Markdown text="[site](https://example.com) [file](file:///a) <b>bold</b>" />);
  fireEvent.click(screen.getByText('site'));
  fireEvent.click(screen.getByText('file'));
  expect(open.mock.calls.map(([url]) => url)).toEqual(['https://example.com']);
  expect(screen.getByText(/<b>bold/)).toBeDefined();
  open.mockRestore();
});

test('pictures in markdown are fetched by a click that shows the host, over https only, and say when they fail', () => {
  render(
    <Markdown text={'![plan](http://a.test/1.png) ![ ](data:image/png;base64,AA) ![shot](HTTPS://a.test/2.png)'} />,
  );
  expect(screen.getByText('plan').tagName).toBe('EM');
  expect(screen.getByText('image').tagName).toBe('EM');
  expect(screen.queryByRole('img')).toBeNull();
  fireEvent.click(screen.getByRole('button', { name: 'Show the image from a.test' }));
  const picture = screen.getByRole('img');
  expect(picture.getAttribute('referrerpolicy')).toBe('no-referrer');
  fireEvent.click(picture);
  expect(screen.getAllByRole('img')).toHaveLength(2);
  expect(useNativeViewSuspension.getState().holders).not.toEqual({}); // no web page covers it
  fireEvent.keyDown(document.body, { key: 'Escape' });
  fireEvent.error(screen.getByRole('img'));
  expect(screen.getByText('shot (image unavailable)').title).toBe('HTTPS://a.test/2.png');
});
