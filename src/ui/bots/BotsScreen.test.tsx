import type { BotEvent } from '@halvek/shared/domain/bot/event';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { aHop, aMessage, sampleBots } from '../fakeBridge/sampleBots.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { aLoginRequest } from '../fakeBridge/webSessions.ts';
import { emptyAppState, useApp } from '../store/app.ts';
import { BotsScreen } from './BotsScreen.tsx';
import { openChat, reset, useBots } from './store/bots.ts';

/** Refused before the last restart, with a file. */
const refused = vi.hoisted(() => {
  const file = { id: crypto.randomUUID(), kind: 'file' as const, name: 'bill.txt', mimeType: 'text/plain', bytes: 9 };
  const message = { id: 'refused', conversationId: 'with-juno', text: 'Pay this', attachments: [file] };
  localStorage.setItem('evu.drafts.unsent', JSON.stringify({ 'with-juno': [message] }));
  return message;
});

afterEach(() => {
  cleanup();
  reset();
});

const show = (replies: Replies = {}, rows = { ...sampleBots, botDelegations: [] as never[] }) => {
  const bridge = createSampleBridge(rows, { 'bots:messages': { messages: [], hasMore: false }, ...replies });
  bridge.install();
  useApp.setState({ ...emptyAppState, ...rows });
  render(<BotsScreen />);
  const run = { conversationId: 'with-atlas', botId: 'atlas', runId: 'r1', messageId: 'a', at: 1 };
  const push = (...events: Partial<BotEvent>[]) =>
    act(() => events.forEach((event) => bridge.push('bots:event', { ...run, ...event } as BotEvent)));
  return { ...bridge, push };
};
const press = async (name: string | RegExp) =>
  fireEvent.click((await screen.findAllByRole('button', { name })).at(-1)!);
const fill = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
const openAtlas = async () => {
  await press('Chat with Atlas');
  await screen.findByText('Say hello to Atlas');
};
const started: Partial<BotEvent>[] = [
  { type: 'run.started' },
  { type: 'message.appended', message: aMessage('a', { text: '', status: 'streaming' }) },
];
const delta = (text: string): Partial<BotEvent> => ({ type: 'message.delta', text });

test('an answer streams around its hop, which waits for the person and folds when it is done', async () => {
  const { push, inputs } = show({ 'bots:approve': { delegation: aHop('hop') } });
  await openAtlas();
  const hop = aHop('hop', { status: 'awaiting_approval', createdAt: 5, candidates: [{ botId: 'iris', name: 'Iris' }] });
  act(() => screen.getByLabelText('Message to Atlas').blur()); // to mark and copy something
  push(...started, delta('I '), delta('will '), delta('ask.'), { type: 'delegation.started', delegation: hop });
  expect(document.activeElement).toBe(document.body);
  await press('Allow once');
  expect(inputs('bots:approve')).toEqual([{ delegationId: 'hop', decision: 'once' }]);
  expect(screen.getByText('Atlas needs your OK to ask Iris')).toBeTruthy();

  push({ type: 'delegation.finished', delegation: { ...hop, status: 'completed', finishedAt: 9 } }, delta(' Take '));
  await screen.findByText('Take');
  push(delta('the '), delta('07:10.'));
  await screen.findByText('Take the 07:10.');
  push(delta(' Bye.'), { type: 'message.updated', status: 'complete' }, { type: 'run.finished', status: 'complete' });
  expect(screen.getByRole('log').textContent).toMatch(
    /I will ask\.Atlas asked Iris.*answeredTake the 07:10\. Bye\.Copy$/,
  );
});

test('whoever writes while they read further up is led to their message', async () => {
  const { push } = show();
  await openAtlas();
  push({ type: 'message.appended', message: aMessage('old') });
  const thread = await screen.findByRole('log');
  Object.defineProperties(thread, { scrollHeight: { value: 2000 }, clientHeight: { value: 500 } });
  for (const scrollTop of [900, 100]) fireEvent.scroll(thread, { target: { scrollTop } });
  screen.getByText('Jump to latest');
  fill('Message to Atlas', 'And back?');
  fireEvent.keyDown(screen.getByLabelText('Message to Atlas'), { key: 'Enter' });
  expect(screen.queryByText('Jump to latest')).toBeNull();
});

test('an answer that comes after the turn has ended stays open, until the bot has read it', async () => {
  const { push } = show();
  await openAtlas();
  const hop = aHop('hop', { status: 'working', createdAt: 5 });
  const result = { summary: 'The 05:30', cards: [], sources: [], caveats: [], checkedAt: null };
  const late = { ...hop, status: 'completed' as const, result, finishedAt: 9, updatedAt: 9, isUnread: true };
  push(...started, { type: 'delegation.started', delegation: hop }, delta('Please approve.'));
  push({ type: 'message.updated', status: 'complete' }, { type: 'run.finished', status: 'complete' });
  push({ type: 'delegation.finished', delegation: late });
  expect(await screen.findByText('The 05:30')).toBeTruthy();
  push({ type: 'delegation.updated', delegation: { ...late, isUnread: false, updatedAt: 10 } });
  await waitFor(() => expect(screen.queryByText('The 05:30')).toBeNull());
});

test('only a press of the person lets a bot contact somebody again who had opted out', async () => {
  let optedOut = ['ana@site.com'];
  const { push, inputs } = show({
    'bots:optOuts': ({ lift }: { lift?: boolean }) => ({ optedOut: lift ? (optedOut = []) : optedOut }),
  });
  await openAtlas();
  const message = aMessage('ask', { role: 'system', text: 'for bots', contactAgain: optedOut });
  push({ type: 'message.appended', message });
  await press('Allow contact');
  await screen.findByText('ana@site.com: may be contacted again.');
  expect(inputs('bots:optOuts')).toEqual([{ keys: ['ana@site.com'] }, { keys: ['ana@site.com'], lift: true }]);
});

test('a question that a bot hands on waits for the person, and so does a sign-in for an earlier request', async () => {
  const clarifications = [{ question: 'Which card?', askedAt: 0 }];
  const hop = aHop('hop', { status: 'input_required', chain: ['atlas', 'iris'], clarifications });
  const { push } = show({}, { ...sampleBots, botDelegations: [hop] as never[] });
  await openAtlas();
  const heldUp = () => document.querySelectorAll('.bots-rail [data-status=waiting_for_input]').length;
  push(...started);
  expect([heldUp(), screen.queryByText(/^Waiting for Iris/)]).toEqual([0, null]); // Atlas may know the answer
  push({ type: 'message.updated', status: 'complete' }, { type: 'run.finished', status: 'complete' });
  expect(heldUp()).toBe(2);

  push({ type: 'run.started', runId: 'r2' }, { type: 'run.activity', runId: 'r2', tool: 'bot_await' });
  const patch = (rows: object) => act(() => useApp.getState().patch(rows));
  patch({ botDelegations: [{ ...hop, status: 'working' }] });
  expect(screen.getAllByText('Waiting for Iris…')).toBeTruthy();
  patch({ webLoginRequests: [aLoginRequest('login', { botId: 'iris', runId: 'r1', delegationId: 'hop' })] });
  expect(screen.getAllByText('Waiting for you to sign in')).toBeTruthy();
  patch({ botDelegations: [{ ...hop, status: 'canceled' }] }); // the sign-in goes on, and only Iris needs it
  expect([heldUp(), screen.queryByText('Waiting for you to sign in')]).toEqual([1, null]);
});

test('of the cards that ask the person in a chat, one of a helping bot among them, only the first has a filled button', async () => {
  const asked = aHop('asked', { status: 'awaiting_approval', depth: 1, createdAt: 9 });
  const login = aLoginRequest('login', { botId: 'iris', conversationId: 'with-iris', runId: 'r1', createdAt: 8 });
  const messages = [aMessage('r1', { role: 'user' })];
  const rows = { ...sampleBots, botDelegations: [asked] as never[], webLoginRequests: [login] };
  show({ 'bots:messages': { messages, hasMore: false } }, rows);
  await press('Chat with Atlas');
  await screen.findByText('Allow once');
  const filled = document.querySelectorAll('.btn-primary');
  expect([...filled].map(({ textContent }) => textContent)).toEqual(['Open the browser']);
});

test('a hop whose bot is busy waits in line', async () => {
  const { push } = show();
  await openAtlas();
  const hop = aHop('hop', { status: 'working', queuePosition: 1, startedAt: 5 });
  push(...started, { type: 'delegation.updated', delegation: hop });
  expect(screen.getByText('Waiting — position 1')).toBeTruthy();
  push({ type: 'delegation.updated', delegation: { ...hop, queuePosition: null } });
  expect(screen.queryByText('Waiting — position 1')).toBeNull();
});

test('the details of a followed run open in its own conversation', async () => {
  const conversationId = 'runs-of-leads';
  const header = { ...sampleBots.botConversations[0]!, id: conversationId };
  show(
    { 'bots:messages': { messages: [aMessage('a', { conversationId })], hasMore: false } },
    { ...sampleBots, botConversations: [header], botDelegations: [aHop('hop', { conversationId })] as never[] },
  );
  await press('New bot');
  act(() => useBots.setState({ follow: { botId: 'atlas', conversationId, runId: 'r1', scheduleId: 'leads' } }));
  await press('Details');
  await screen.findByText('Step 1');
  expect(useBots.getState()).toMatchObject({ chatConversationId: conversationId, follow: null });
});

test('a failed turn says why', async () => {
  const { push } = show();
  await openAtlas();
  push(...started, { type: 'message.updated', errorMessage: 'Please run /login', status: 'error' });
  expect(screen.getByRole('alert').textContent).toBe("Atlas couldn't answer. Try again in a moment.Please run /login");
});

test('a busy model service is named until it answers', async () => {
  const { push } = show();
  await openAtlas();
  const busy: Partial<BotEvent> = { type: 'run.activity', tool: '', retryAfterSec: 9 };
  push(...started, { ...busy, at: Date.now() });
  expect(screen.getByRole('log').textContent).toContain('Trying again in 9s');
  push(busy); // that time has passed
  expect(screen.getByRole('log').textContent).toContain('Thinking');
  push({ ...busy, retryAfterSec: null });
  expect(screen.getByRole('log').textContent).toContain('Trying again…');
  push(delta('Hello.'));
  expect(screen.getByRole('log').textContent).not.toContain('Trying again');
});

test('the countdown of a rate limit ends with its run', async () => {
  const { push } = show();
  await openAtlas();
  push(...started, { type: 'message.updated', status: 'error', errorCode: 'bots/rate-limited', retryAfterSec: 30 });
  expect(screen.getByRole('alert').textContent).toContain('Retrying in');
  push({ type: 'run.finished', status: 'canceled' });
  expect(screen.getByRole('alert').textContent).not.toContain('Retrying in');
  expect(screen.getByText('Atlas was stopped')).toBeTruthy(); // for a screen reader
});

test('an answer that began before the page did ends whole, and once', async () => {
  let stored = [aMessage('r1', { role: 'user' })];
  const { push } = show({
    'bots:activeRuns': {
      runs: [{ runId: 'r1', conversationId: 'with-atlas', botId: 'atlas', startedAt: 0, trigger: 'chat' }],
    },
    'bots:messages': () => ({ messages: stored, hasMore: false }),
  });
  await press('Chat with Atlas');
  await screen.findByText('r1');
  await screen.findByRole('button', { name: 'Stop' });
  push(delta('second'));
  await screen.findByText('second');
  push({ type: 'message.appended', message: aMessage('a', { text: 'first half, second', status: 'streaming' }) });
  push(delta(' half'));
  await screen.findByText('first half, second half');
  stored = [...stored, aMessage('a', { text: 'first half, second half' })];
  push({ type: 'message.updated', status: 'complete' }, { type: 'run.finished', status: 'complete' });
  await screen.findByRole('button', { name: 'Copy' });
  expect(screen.getAllByText(/half/).map(({ textContent }) => textContent)).toEqual(['first half, second half']);
});

test('an answer in a chat that nobody has opened is kept only while it grows', async () => {
  const { push } = show();
  const held = () => useBots.getState().threads['with-atlas']!.messages.map(({ text }) => text);
  push(...started, delta('Half'));
  await expect.poll(held).toEqual(['Half']);
  push(delta(' of it'), { type: 'message.updated', status: 'complete' }, { type: 'run.finished', status: 'complete' });
  expect(held()).toEqual([]);
});

test('a message that is refused stays with its files, and can be sent again', async () => {
  const { inputs } = show({ 'bots:send': () => refuse('bots/busy', 'Busy.') });
  await openAtlas();
  const files = Array.from({ length: 12 }, (_, at) => new File(['x'], `file-${at}.txt`));
  Object.defineProperty(files[0], 'size', { value: 25 * 1024 ** 2 });
  fireEvent.paste(screen.getByLabelText('Message to Atlas'), { clipboardData: { files } });
  expect(screen.getByRole('alert').textContent).toBe('A message can carry at most 10 files.');
  await press('Remove file-1.txt');
  await expect.poll(() => inputs('bots:attachmentDiscard')).toHaveLength(1);
  await expect.poll(() => screen.queryAllByText('Uploading…')).toEqual([]);

  fill('Message to Atlas', 'Read these');
  await press('Send');
  expect(document.activeElement).toBe(screen.getByLabelText('Message to Atlas'));
  await press('Retry');
  await expect.poll(() => inputs('bots:send')).toHaveLength(2);
  const [first, second] = inputs('bots:send') as { attachmentIds: string[] }[];
  expect(first!.attachmentIds).toHaveLength(9);
  expect(second).toEqual(first);
  expect(await screen.findAllByText('Read these')).toHaveLength(1);

  fireEvent.paste(screen.getByLabelText('Message to Atlas'), { clipboardData: { files: [files[1]] } });
  await screen.findByText('file-1.txt');
  await press('More actions for Atlas');
  fireEvent.click(screen.getByText('Clear conversation'));
  await press('Clear conversation');
  await screen.findByText('Say hello to Atlas');
  await expect.poll(() => screen.queryByText('file-1.txt')).toBeNull(); // the main process has deleted it
});

test('what was typed and attached for one thread waits there, and is offered in no other', async () => {
  const { inputs } = show();
  const daily = { ...sampleBots.botConversations[0]!, id: 'daily', createdAt: 0, updatedAt: 0 };
  useApp.setState(({ botConversations }) => ({ botConversations: [...botConversations, daily] }));
  await openAtlas();
  fill('Message to Atlas', 'Only for you');
  const files = [new File(['x'], 'plan.txt')]; // still uploading as the screen changes
  fireEvent.paste(screen.getByLabelText('Message to Atlas'), { clipboardData: { files } });
  fireEvent.click(within(screen.getByRole('navigation')).getByRole('button', { name: 'Juno' }));
  expect(await screen.findByLabelText('Message to Juno')).toHaveProperty('value', '');
  expect(screen.queryByText('plan.txt')).toBeNull();
  act(() => openChat('atlas', 'daily'));
  expect(await screen.findByLabelText('Message to Atlas')).toHaveProperty('value', '');
  await press('Schedules');
  fireEvent.click(within(screen.getByRole('navigation')).getByRole('button', { name: 'Atlas' }));
  expect(await screen.findByLabelText('Message to Atlas')).toHaveProperty('value', 'Only for you');
  await screen.findByText('plan.txt');
  await press('Send');
  expect(inputs('bots:send')).toMatchObject([{ text: 'Only for you', attachmentIds: [expect.any(String)] }]);
  expect(inputs('bots:attachmentDiscard')).toEqual([]);
});

test('a file that was attached before a restart is there again, and goes out with the text', async () => {
  const [file] = refused.attachments;
  const lease = { ...file!, id: crypto.randomUUID(), name: 'lease.txt', bytes: 1024 ** 2 };
  const { inputs } = show();
  useApp.setState(({ botConversations }) => ({
    botConversations: botConversations.map((header) => ({ ...header, draftAttachments: [lease] })),
  }));
  await openAtlas();
  screen.getByText('lease.txt');
  screen.getByText('1.0 MB');
  fireEvent.paste(screen.getByLabelText('Message to Atlas'), {
    clipboardData: { files: [new File(['x'], 'plan.txt')] },
  });
  await screen.findByText('plan.txt');
  await expect.poll(() => screen.queryAllByText('Uploading…')).toEqual([]);
  await press('Send');
  expect(inputs('bots:send')).toMatchObject([{ attachmentIds: [lease.id, expect.any(String)] }]);
  expect(screen.queryByRole('button', { name: 'Remove lease.txt' })).toBeNull();
});

test('a message that was refused before a restart is still there with its file, to be sent again or discarded', async () => {
  const [lease] = refused.attachments.map((file) => ({ ...file, id: crypto.randomUUID(), name: 'lease.txt' }));
  const [withAtlas] = sampleBots.botConversations;
  const draftAttachments = [...refused.attachments, lease!];
  const botConversations = [{ ...withAtlas!, id: 'with-juno', botId: 'juno', draftAttachments }];
  const { inputs } = show({ 'bots:send': () => refuse('bots/busy', 'Busy.') }, {
    ...sampleBots,
    botConversations,
  } as never);
  await press('Chat with Juno');
  await screen.findByText('Pay this');
  screen.getByText('bill.txt');
  expect(screen.getAllByRole('button', { name: /^Remove / })).toHaveLength(1); // of the new message
  await press('Retry');
  const attachmentIds = refused.attachments.map(({ id }) => id);
  await expect.poll(() => inputs('bots:send')).toMatchObject([{ text: 'Pay this', attachmentIds }]);
  await press('Discard');
  expect(screen.queryByText('Pay this')).toBeNull();
  expect(inputs('bots:attachmentDiscard')).toMatchObject([{ attachmentId: attachmentIds[0] }]);
});

test('the builder refuses a taken name, asks before it is left, and opens one conversation for the new bot', async () => {
  const { inputs } = show();
  await press('New bot');
  expect(document.activeElement?.textContent).toBe('New bot'); // its heading: the button that opened it is gone
  fill('Name', ' iris ');
  fill('What is it great at?', 'Trains');
  await press('Save bot');
  expect(screen.getByRole('alert').textContent).toBe('You already have a bot with this name.');

  fireEvent.click(within(screen.getByRole('navigation')).getByRole('button', { name: 'Juno' }));
  await press('Keep editing');
  fill('Name', 'Rail');
  fill('Who can ask this bot: Atlas', 'deny');
  await press('Save and chat');
  await screen.findByText('Say hello to Rail');
  expect(inputs('bots:grantSet')).toMatchObject([{ fromBotId: 'atlas', mode: 'deny' }]);
  expect(inputs('bots:conversationCreate')).toHaveLength(1);
});

test('a line too many of what a bot does not do is refused, not dropped', async () => {
  const { inputs } = show();
  const lines = Array.from({ length: 8 }, (_, at) => `Rule ${at}`);
  await press('New bot');
  fill('Name', 'Rail');
  fill('What is it great at?', 'Trains');
  await press('Advanced');
  fill('What it does not do', [...lines, 'Send anything without asking me'].join('\n'));
  await press('Save bot');
  expect(screen.getByRole('alert').textContent).toBe(
    'At most 8 lines: “Send anything without asking me” would be left out.',
  );
  expect(inputs('bots:create')).toEqual([]);
  cleanup();
  render(<BotsScreen />); // as after a visit to another screen
  fill('What it does not do', lines.join('\n'));
  screen.getByLabelText('What it does not do'); // still there to type in
  await press('Save bot');
  await waitFor(() => expect(inputs('bots:create')).toMatchObject([{ capability: { notFor: lines } }]));
});

test('a half-written bot outlives a visit to another screen, but not its discarding', async () => {
  show();
  await press('New bot');
  fill('Name', 'Rail');
  cleanup();
  render(<BotsScreen />);
  expect(screen.getByLabelText('Name')).toHaveProperty('value', 'Rail');
  await press('Cancel');
  await press('Discard changes');
  await press('New bot');
  expect(screen.getByLabelText('Name')).toHaveProperty('value', '');
});

test('a right that is taken from a bot stays so over a visit to another screen', async () => {
  show();
  await press('New bot');
  await press('Advanced');
  const search = () => screen.getByRole('switch', { name: 'Can search the web' });
  const wasOn = search().getAttribute('aria-checked');
  fireEvent.click(search());
  cleanup();
  render(<BotsScreen />);
  expect(search().getAttribute('aria-checked')).not.toBe(wasOn);
});

test('a half-written bot keeps clear of the one that is offered, and both are found again', async () => {
  const { push } = show();
  const shown = () =>
    ['Name', 'What is it great at?'].map((label) => screen.getByLabelText<HTMLInputElement>(label).value);
  const elsewhere = () => {
    cleanup();
    reset(); // as at a start of the app
    render(<BotsScreen />);
  };
  await press('New bot');
  fill('Name', 'Rail');
  elsewhere();
  await openAtlas();
  push(...started, { type: 'directory.searched', query: 'cheap flights', matches: [], declined: [] });
  await press('Create a specialist');
  expect(shown()).toEqual(['', 'cheap flights']);
  fill('Name', 'Wings');
  for (const begun of [
    ['Rail', ''],
    ['Wings', 'cheap flights'],
    ['', ''],
  ]) {
    elsewhere();
    await press('New bot');
    expect(shown()).toEqual(begun);
    if (!begun[0]) break;
    await press('Cancel');
    await press('Discard changes');
  }
});

test('the demo team knows each other, and its first question stands ready', async () => {
  const { inputs } = show({}, { bots: [], botConversations: [], botDelegations: [] });
  await press('Try the demo team');
  await screen.findByDisplayValue('Find me a flight to São Paulo tomorrow');
  expect(inputs('bots:create')[1]).toMatchObject({ name: 'Secretary', preAuthorize: [useApp.getState().bots[0]!.id] });
});

test('the keys go along the rail, stop at its ends, and write to the bot that is picked there', async () => {
  show();
  const rail = within(await screen.findByRole('navigation', { name: 'Your bots' }));
  const [all, ...bots] = rail.getAllByRole('button').slice(1);
  all!.focus();
  const after = (key: string) => {
    fireEvent.keyDown(document.activeElement!, { key });
    return document.activeElement;
  };
  expect(['ArrowUp', 'ArrowDown', 'End', 'ArrowDown', 'Home'].map(after)).toEqual([
    all,
    bots[0],
    bots.at(-1),
    bots.at(-1),
    all,
  ]);
  for (const bot of [...bots, bots.at(-1)!]) {
    act(() => bot.focus());
    fireEvent.click(bot);
    expect(document.activeElement).toBe(await screen.findByPlaceholderText(`Message ${bot.title}…`));
  }
});
