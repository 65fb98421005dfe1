import type { Pane } from '@halvek/shared/domain/pane';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createFakeBridge, type FakeBridge } from '../../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../../fakeBridge/sample.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { useDraftFiles, useDrafts, usePaneDrafts } from '../../store/drafts.ts';
import { PaneQuickInput } from './PaneQuickInput.tsx';

let bridge: FakeBridge;
let question = '';
let takesWords = false;
let answer: (accepted: boolean, why?: string) => void;
beforeEach(() => {
  takesWords = false;
  useApp.setState(emptyAppState);
  useDrafts.setState({}, true);
  usePaneDrafts.setState({}, true);
  useDraftFiles.setState({}, true);
  bridge = createFakeBridge({
    replies: {
      'pane:send': () => new Promise((resolve) => (answer = (accepted, why) => resolve({ accepted, why }))),
      'pane:answer': ({ text }) => ({ accepted: takesWords || /^\d$/.test(text) }),
      'pane:sendSecret': { accepted: true },
      'pane:question': () => ({ question, choices: ['Yes', 'No'], firstNumber: 1, takesAnswer: true }),
      'attachment:pick': { files: [{ path: '/a.png', name: 'a.png', size: 1, mime: 'image/png' }] },
    },
  });
  bridge.install();
});
afterEach(cleanup);

const show = (change: Partial<Pane> = {}) => {
  const pane = { ...sampleSnapshot.panes[1]!, id: 'p', status: 'idle' as const, ...change };
  render(<PaneQuickInput pane={pane} accent="red" />);
};
const field = () => document.querySelector<HTMLInputElement>('.quick > :is(input, textarea)')!;
const type = (value: string) => fireEvent.change(field(), { target: { value } });
const enter = () => fireEvent.keyDown(field(), { key: 'Enter' });
const prompts = () => bridge.inputs('pane:send').map((input) => (input as { prompt: string }).prompt);

test('a password takes the place of the draft, and never becomes one', async () => {
  show();
  type('half a prompt');
  act(() => useApp.setState({ promptKinds: { p: 'password' } }));
  expect([field().type, field().value]).toEqual(['password', '']);
  expect(screen.queryByRole('button')).toBeNull(); // neither files nor dictation
  type(' hunter2 ');
  enter();
  expect([field().type, field().value]).toEqual(['textarea', 'half a prompt']); // what is typed next is no part of it
  act(() => useApp.setState({ promptKinds: { p: 'password' } }));
  expect(field().value).toBe('');
  enter(); // as for a key without a passphrase
  const secrets = () => bridge.inputs('pane:sendSecret').map((input) => (input as { secret: string }).secret);
  await waitFor(() => expect(secrets()).toEqual([' hunter2 ', '']));
  act(() => useApp.setState({ promptKinds: { p: 'password' } }));
  type('hunt');
  act(() => useApp.setState({ promptKinds: { p: null } }));
  expect([field().type, field().value]).toEqual(['textarea', 'half a prompt']);
  act(() => useApp.setState({ promptKinds: { p: 'password' } }));
  expect(field().value).toBe('');
});

test("who writes to a maestro goes on in the line of the pane that takes its pane's place", () => {
  const follow = () => {
    cleanup();
    show({ id: 'next', engine: 'maestro' });
    return document.activeElement === field();
  };
  show({ engine: 'maestro' });
  expect(follow()).toBe(false);
  field().focus();
  expect(follow()).toBe(true);
  field().blur();
  expect(follow()).toBe(false);
});

test('what is being typed is not finished in the field that takes the place of its own', async () => {
  show();
  const ask = (kind: 'password' | null) => act(() => useApp.setState({ promptKinds: { p: kind } }));
  const hasKeyboard = () => document.activeElement === field();
  field().focus();
  ask('password');
  expect(hasKeyboard()).toBe(true);
  type('hunt');
  ask(null); // the program has given up, and the rest of the password would be read by an agent
  expect(hasKeyboard()).toBe(false);
  field().focus();
  type('run the te');
  ask('password');
  expect(hasKeyboard()).toBe(false);
  field().focus();
  type('hunter2');
  enter();
  ask(null);
  expect(hasKeyboard()).toBe(true);
  ask('password'); // it was wrong, and the draft only stands there
  expect(hasKeyboard()).toBe(true);
  ask(null);
  type('sudo make install');
  enter();
  ask('password'); // before the command counts as accepted
  expect(hasKeyboard()).toBe(true);
  await act(async () => answer(true));
});

test('what is typed below a shell just before a password is asked for is the begin of it, and no draft', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const ask = (kind: 'password' | null) => act(() => useApp.setState({ promptKinds: { p: kind } }));
  show({ adapter: 'shell' });
  field().focus();
  type('sudo make');
  enter();
  type('sudo makehu'); // the command counts as accepted only later
  act(() => void vi.advanceTimersByTime(1500));
  type('sudo makehun');
  act(() => void vi.advanceTimersByTime(1500)); // a slow hand, and a slow "ssh"
  ask('password');
  expect([field().type, field().value, document.activeElement]).toEqual(['password', 'hun', field()]);
  await act(async () => answer(true));
  type('hunter2');
  enter();
  expect(bridge.inputs('pane:sendSecret')).toEqual([{ paneId: 'p', secret: 'hunter2' }]);
  ask(null);
  expect(field().value).toBe('');
  type('git sta');
  act(() => void vi.advanceTimersByTime(5000));
  ask('password'); // from a program that has run for long
  expect([field().value, document.activeElement === field()]).toEqual(['', false]);
  type('hunter2');
  enter();
  expect(field().value).toBe('git sta');
  for (const begun of ['hun', 'hunter2\n']) {
    type(begun);
    act(() => void vi.advanceTimersByTime(5000));
    ask('password'); // who has waited for it begins anew
    type('hunter2');
    enter();
    expect([field().type, field().value]).toEqual(['textarea', '']);
  }
  type('hunter2\n'); // copied as a whole line
  ask('password');
  enter();
  expect(bridge.inputs('pane:sendSecret').at(-1)).toEqual({ paneId: 'p', secret: 'hunter2' });
});

test('a password that was handed in before this field knew of the question is no command', async () => {
  show({ adapter: 'shell' });
  type('hunter2');
  enter();
  await act(async () => answer(false)); // the program asks
  expect(bridge.inputs('pane:sendSecret')).toEqual([{ paneId: 'p', secret: 'hunter2' }]);
  expect(field().value).toBe('');
});

test("a shell gets what was typed, also its blanks and empty lines, but no copied line's break", async () => {
  show({ adapter: 'shell' });
  for (const [typed, line] of [
    ['  port: 80 ', '  port: 80 '],
    ['', ''],
    ['\n  a:\n\n  b: 1\n', '\n  a:\n\n  b: 1'],
  ] as const) {
    type(typed);
    enter();
    await waitFor(() => expect(prompts().at(-1)).toBe(line));
    await act(async () => answer(true));
    expect(field().value).toBe('');
  }
});

test('a message goes out once, with its lines, and only what was sent leaves the field', async () => {
  show();
  type('fix:\n- it');
  enter();
  enter();
  type('fix:\n- it and');
  await waitFor(() => expect(prompts()).toEqual(['fix:\n- it']));
  await act(async () => answer(true));
  expect(field().value).toBe(' and');
});

test('a message that is on its way goes out once, also when another mission has shown meanwhile', async () => {
  show();
  type('fix it');
  enter();
  cleanup();
  show();
  enter();
  await act(async () => answer(true));
  expect([prompts(), field().value]).toEqual([['fix it'], '']);
});

test('a refused message stays until it is changed', async () => {
  show({ status: 'thinking' });
  expect(screen.getByTitle('Interrupt')).toBeDefined();
  type('stop');
  enter();
  await waitFor(() => expect(prompts()).toEqual(['stop']));
  await act(async () => answer(false));
  expect(field().value).toBe('stop');
  expect(screen.getByText(/^Message not delivered/)).toBeDefined();
  type('stop now');
  expect(screen.queryByText(/^Message not delivered/)).toBeNull();
});

test('half a message and its picture wait while another mission shows, and for the next pane of a maestro', async () => {
  const maestro = { id: 'm1', engine: 'maestro', missionId: 'mission' } as const;
  show(maestro);
  type('Use a friendly');
  fireEvent.click(screen.getByTitle('Attach files'));
  await screen.findByText('a.png');
  cleanup();
  show();
  expect(field().value).toBe('');
  expect(screen.queryByText('a.png')).toBeNull();
  cleanup();
  show({ ...maestro, id: 'm2' });
  expect(field().value).toBe('Use a friendly');
  expect(screen.getByText('a.png')).toBeDefined();
  enter();
  cleanup();
  show({ ...maestro, id: 'm2' });
  enter(); // both are on their way
  await act(async () => answer(true));
  expect(bridge.inputs('pane:send')).toMatchObject([{ prompt: 'Use a friendly', attachments: [{ name: 'a.png' }] }]);
  expect(screen.queryByText('a.png')).toBeNull();
});

test('a refused message stays, with what the person can do about it', async () => {
  show({ status: 'thinking' });
  type('with tests');
  enter();
  await act(async () => answer(false, 'Clear the line first.'));
  expect(field().value).toBe('with tests');
  expect(screen.getByText('Clear the line first.')).toBeDefined();
});

test('files can go out alone, and once', async () => {
  show();
  enter();
  fireEvent.click(screen.getByTitle('Attach files'));
  await screen.findByText('a.png');
  enter();
  enter();
  await waitFor(() =>
    expect(bridge.inputs('pane:send')).toMatchObject([{ prompt: '', attachments: [{ name: 'a.png' }] }]),
  );
  await act(async () => answer(true));
  expect(screen.queryByText('a.png')).toBeNull();
});

test('the line says what the program asks, also when the next question follows at once', async () => {
  question = 'Run this command?\n  npm test';
  show({ status: 'waiting_for_input' });
  await waitFor(() => expect(field().placeholder).toBe('Run this command? npm test'));
  expect(field().title).toBe('Run this command?\n  npm test\n1. Yes\n2. No');
  question = 'Question 2/2 (1 unanswered)\nAnd this one?';
  act(() => useApp.setState({ promptKinds: { p: 'choice' } }));
  await waitFor(() => expect(field().placeholder).toBe('And this one?'));
  question = '←  ☒ Colour  ☐ Extras  ✔ Submit  →\nWhich extras?';
  act(() => useApp.setState({ promptKinds: { p: null } }));
  await waitFor(() => expect(field().placeholder).toBe('Which extras?'));
});

test('what is typed below a question answers it, and no question that has come meanwhile', async () => {
  question = 'Delete it?';
  show({ status: 'waiting_for_input' });
  await waitFor(() => expect(field().placeholder).toBe('Delete it?'));
  type('Why?');
  enter();
  await screen.findByText('Not sent. Answer first, by a number: Delete it? 1. Yes 2. No');
  type('2');
  enter();
  await waitFor(() => expect(field().value).toBe(''));
  type('1');
  question = 'Delete all?';
  act(() => useApp.setState({ promptKinds: { p: 'choice' } }));
  await waitFor(() => expect(field().placeholder).toBe('Delete all?'));
  enter();
  await screen.findByText(/Answer first, by a number: Delete all/);
  expect(prompts()).toEqual([]);
  expect(bridge.inputs('pane:answer').map(({ text }) => text)).toEqual(['Why?', '2']);
});

test.each(['with tests', 'with tests, please'])(
  'an answer that was not taken is tried again as "%s"',
  async (again) => {
    question = 'How?';
    show({ status: 'waiting_for_input' });
    await waitFor(() => expect(field().placeholder).toBe('How?'));
    type('with tests');
    enter();
    await screen.findByText(/^Not sent. Answer first/);
    takesWords = true;
    type(again);
    enter();
    await waitFor(() => expect(field().value).toBe(''));
    expect(bridge.inputs('pane:answer').map(({ text }) => text)).toEqual(['with tests', again]);
  },
);

test('what a question has refused goes out as a message once that is answered in the terminal', async () => {
  question = 'Delete it?';
  show({ status: 'waiting_for_input' });
  await waitFor(() => expect(field().placeholder).toBe('Delete it?'));
  type('with tests');
  enter();
  await screen.findByText(/^Not sent. Answer first/);
  question = '';
  act(() => useApp.setState({ promptKinds: { p: null } }));
  await waitFor(() => expect(field().placeholder).not.toBe('Delete it?'));
  enter();
  await waitFor(() => expect(prompts()).toEqual(['with tests']));
  await act(async () => answer(true));
  expect(field().value).toBe('');
});

test.each([
  ['2', '', ['1']],
  ['fix it', 'fix it', []],
])(
  'after "%s" came too early for the question, a number behind it is no answer with it',
  async (typed, left, answers) => {
    question = 'Delete it?';
    show({ status: 'waiting_for_input' });
    type(typed);
    enter();
    await waitFor(() => expect(prompts()).toEqual([typed]));
    await act(async () => answer(false));
    await screen.findByText(/^Not sent. Answer first/);
    expect(field().value).toBe(left);
    type(`${left}1`);
    enter();
    await waitFor(() => expect([...prompts(), ...answers]).toHaveLength(2));
    await act(async () => answer(false));
    expect(bridge.inputs('pane:answer').map(({ text }) => text)).toEqual(answers);
  },
);

test('an answer may take the place of a message that was begun before, and wait while another screen shows', async () => {
  question = 'Delete it?';
  show();
  type('fix it');
  for (const write of [() => type('2'), enter]) {
    cleanup();
    show({ status: 'waiting_for_input' });
    await waitFor(() => expect(field().placeholder).toBe('Delete it?'));
    write();
  }
  await waitFor(() => expect(field().value).toBe(''));
  expect(bridge.inputs('pane:answer').map(({ text }) => text)).toEqual(['2']);
});

test.each([
  ['idle', 'Type a command…'],
  ['thinking', 'Type to the running program…'],
  ['done', 'This program is not running. Open a new pane to go on.'],
] as const)('below a shell that is %s, the field speaks of no agent', (status, hint) => {
  show({ adapter: 'shell', engine: 'real', status });
  expect(field().placeholder).toBe(hint);
});
