import { BoardAttachment, BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import { emptyMetrics, type Pane } from '@halvek/shared/domain/pane';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../../fakeBridge/sample.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { setLocale } from '../../texts.ts';
import { groupCardsByColumn, resolveCardAssignee } from './board.ts';
import { MissionKanban } from './MissionKanban.tsx';

const column = (id: string, order = 0, rest = {}) =>
  BoardColumn.parse({ id, missionId: 'm', title: id, order, ...rest });
const card = (id: string, rest = {}) =>
  BoardCard.parse({
    id,
    missionId: 'm',
    columnId: 'doing',
    parentId: null,
    type: 'task',
    title: id,
    assigneePaneId: null,
    order: 0,
    createdAt: 0,
    updatedAt: 0,
    ...rest,
  });
const pane = (id: string, rest: Partial<Pane> = {}): Pane => ({
  ...sampleSnapshot.panes[0]!,
  id,
  label: id,
  status: 'idle',
  metrics: emptyMetrics(),
  ...rest,
});

test('lanes and cards stand in their order; equal ones as they came', () => {
  const columns = [column('c', 2), column('a', 0), column('b', 1), column('other', 0, { missionId: 'n' })];
  const cards = [
    card('2', { columnId: 'a', order: 1 }),
    card('3', { columnId: 'a', order: 1 }),
    card('1', { columnId: 'a' }),
    card('lost', { columnId: 'gone' }),
  ];
  const lanes = groupCardsByColumn(columns, cards, 'm');
  expect(lanes.map((lane) => [lane.column.id, ...lane.cards.map(({ id }) => id)])).toEqual([
    ['a', '1', '2', '3'],
    ['b'],
    ['c'],
  ]);
});

test.each([
  ['reviewer', 'Aguardando QA', 'qa'],
  ['reviewer', 'Em desenvolvimento', 'reviewer'],
  ['security', 'Aguardando QA', 'security'],
  [null, 'Aguardando QA', 'dev'],
])('agent %s in "%s" works as %s', (agentId, title, role) => {
  const assigned = { assigneePaneId: 'p' };
  expect(resolveCardAssignee(assigned, column('c', 0, { title }), [pane('p', { agentId })])?.role).toBe(role);
  expect(resolveCardAssignee(assigned, undefined, [pane('q')])).toBeNull();
});

test('a finished card names who has delivered it, and lacks nobody', () => {
  const report = { at: 1, actor: 'pane-812', message: 'report [done]: Built', kind: 'report' };
  start([card('old', { columnId: 'done', activity: [report] }), card('new')]);
  expect(screen.getByRole('button', { name: /old/ }).textContent).toMatch(/pane-812$/);
  expect(screen.getByRole('button', { name: /new/ }).textContent).toMatch(/Unassigned$/);
});

const attachment = (id: string, title: string, mimeType: string) =>
  BoardAttachment.parse({ id, title, path: id, mimeType, addedBy: 'pilot', at: 0 });
const question = { id: 'q', text: 'Which one?', askedBy: 'pilot', status: 'open', createdAt: 0, answer: null };

const start = (cards: BoardCard[], replies: Replies = {}) => {
  const boardColumns = [column('doing'), column('done', 1)];
  const bridge = createSampleBridge({ boardCards: cards, boardColumns }, replies);
  bridge.install();
  useApp.setState({ ...emptyAppState, activeMissionId: 'm', boardCards: cards, boardColumns, panes: [pane('pilot')] });
  render(<MissionKanban />);
  return bridge;
};
const patch = (cards: BoardCard[]) => act(() => useApp.getState().patch({ boardCards: cards }));
const tile = (title: string) =>
  screen.getByRole('button', { name: new RegExp(`${title}.*(UNASSIGNED|Unassigned|pilot)`) });
const detail = () => screen.queryByRole('complementary');

beforeEach(() => {
  setLocale('en');
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe: () => void;
      constructor(seen: (entries: { isIntersecting: boolean }[]) => void) {
        this.observe = () => seen([{ isIntersecting: true }]);
      }
      disconnect = () => {};
    },
  );
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test('the open card follows the agents, and closes when it is gone', () => {
  const story = card('story', { type: 'story', columnId: 'gone' });
  const task = card('task', { parentId: 'story', assigneePaneId: 'pilot' });
  start([story, task]);
  expect(screen.queryByRole('button', { name: /^Story/ })).toBeNull();
  expect(tile('task').textContent).toContain('↳ story');
  fireEvent.click(tile('task'));
  patch([story, { ...task, columnId: 'done', description: 'Now **bold**.' }]);
  expect(detail()?.textContent).toMatch(/Columndone↳ story.*Now bold\./);
  act(() => useApp.getState().patch({ panes: [pane('pilot', { status: 'error' })] }));
  expect(tile('task').textContent).toContain('inactive');

  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(detail()).not.toBeNull();
  fireEvent.click(screen.getByRole('button', { name: 'Maximize details' }));
  fireEvent.keyDown(document.body, { key: 'Escape' });
  screen.getByRole('button', { name: 'Maximize details' });
  patch([story]);
  expect(detail()).toBeNull();
});

test('what an agent wrote can be read as it is; nothing has nothing to toggle', () => {
  start([card('task', { docs: '# Title' })]);
  fireEvent.click(tile('task'));
  fireEvent.click(screen.getByRole('button', { name: 'Show raw markdown' }));
  screen.getByText('# Title');
  expect(screen.getAllByRole('button', { name: /markdown$/ })).toHaveLength(1);
  expect(detail()?.textContent).toContain('No description.');
});

test('of an endless activity the newest entries are drawn, and the earlier ones when they are asked for', () => {
  const activity = Array.from({ length: 150 }, (_, at) => ({ at, actor: 'pilot', message: `note ${at}.` }));
  start([card('task', { activity })]);
  fireEvent.click(tile('task'));
  const notes = () => detail()!.textContent.match(/note \d+\./g)!;
  expect([notes()[0], notes().at(-1)]).toEqual(['note 149.', 'note 50.']);
  fireEvent.click(screen.getByRole('button', { name: 'Show 50 earlier entries' }));
  expect([notes().length, notes().at(-1)]).toEqual([150, 'note 0.']);
});

test('an answer goes out after its files, and stays when one is refused', async () => {
  let refused = true;
  const attached: string[] = [];
  const files = ['a.png', 'b.png'].map((name) => ({ path: `/staged/${name}`, name, size: 1, mime: 'image/png' }));
  const bridge = start([card('task', { questions: [question] })], {
    'attachment:pick': { files },
    'board:card:attachFile': ({ title }) => {
      if (refused && attached.length === 1) refuse('ATTACH_TOO_LARGE', 'The file is over 10 MB.');
      attached.push(title!);
      return attachment(`id-${attached.length}`, title!, 'image/png');
    },
  });
  fireEvent.click(tile('task'));
  const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Which one?' });
  const send = screen.getByRole<HTMLButtonElement>('button', { name: 'Send' });
  fireEvent.change(field, { target: { value: '  ' } });
  expect(send.disabled).toBe(true);
  fireEvent.click(screen.getByRole('button', { name: 'Attach files' }));
  await waitFor(() => expect(send.disabled).toBe(false));
  fireEvent.change(field, { target: { value: ' this ' } });
  fireEvent.click(send);
  fireEvent.click(send);
  expect((await screen.findByRole('alert')).textContent).toBe('The file is over 10 MB.');
  expect(field.value).toBe(' this ');
  expect(bridge.inputs('board:card:answer')).toEqual([]);

  refused = false;
  fireEvent.click(send);
  await waitFor(() =>
    expect(bridge.inputs('board:card:answer')).toEqual([
      { cardId: 'task', questionId: 'q', text: 'this', attachmentIds: ['id-2', 'id-3'] },
    ]),
  );
});

test('a half-written answer waits while the terminals show', () => {
  const open = () => {
    start([card('task', { questions: [{ ...question, id: 'half' }] })]);
    fireEvent.click(tile('task'));
    return screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Which one?' });
  };
  fireEvent.change(open(), { target: { value: 'The blue' } });
  cleanup();
  expect(open().value).toBe('The blue');
});

test('settled questions stand below the open ones, with the files of their answer', async () => {
  const files = [attachment('a', 'shot', 'image/png'), attachment('b', 'report', 'application/octet-stream')];
  const answer = { text: 'Both.', attachmentIds: ['b', 'a'], answeredAt: 0 };
  const questions = [
    { ...question, id: '1', text: 'Old?', status: 'answered', answer },
    { ...question, id: '2', text: 'Never?', status: 'skipped' },
    question,
  ];
  start([card('task', { questions, attachments: files })]);
  fireEvent.click(tile('task'));
  const section = within(screen.getByText('Questions for you').closest('section')!);
  await section.findByRole('button', { name: 'Enlarge shot' });
  const text = section.getByText('Which one?').closest('section')!.textContent;
  expect(text).toMatch(/Which one\?.*Old\?Both\.shotreport \(application\/octet-stream\)Never\?Skipped/);
});

test('a picture enlarges; one that is gone or damaged says so', async () => {
  const files = [attachment('a', 'shot', 'image/png'), attachment('b', 'lost', 'image/png')];
  start([card('task', { attachments: files })], {
    'board:attachment:read': ({ attachmentId, cardId }) =>
      attachmentId === 'b'
        ? refuse('ATTACH_GONE', 'Gone.')
        : { dataUrl: `data:image/png;base64,${cardId}`, mimeType: 'image/png', title: 'shot' },
  });
  fireEvent.click(tile('task'));
  fireEvent.click(await screen.findByRole('button', { name: 'Enlarge shot' }));
  expect(screen.getByRole<HTMLImageElement>('img', { name: 'shot' }).src).toBe('data:image/png;base64,task');
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(screen.queryByRole('img', { name: 'shot' })).toBeNull();
  await screen.findByText('— preview unavailable');
  fireEvent.error(screen.getByRole('button', { name: 'Enlarge shot' }).querySelector('img')!);
  expect(screen.getAllByText('— preview unavailable')).toHaveLength(2);
});
