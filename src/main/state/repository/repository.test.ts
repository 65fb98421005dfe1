import { randomBytes, randomUUID } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Bot } from '@halvek/shared/domain/bot/bot';
import { BotConversation, BotMessage } from '@halvek/shared/domain/bot/conversation';
import { emptyBotHarness } from '@halvek/shared/domain/bot/harness';
import { BotJourneyEntity } from '@halvek/shared/domain/bot/journey';
import { ClosedPanes } from '@halvek/shared/domain/pane';
import { InstalledPlugin } from '@halvek/shared/domain/plugin';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Secrets } from '../../../runtime/secrets.ts';
import { defaultSnapshot } from '../settings/defaults.ts';
import { aCard, aColumn, aMission, aPane, aTask, aWorkspace } from '../testRecords.ts';
import {
  createSqliteRepository,
  openRepository,
  type SqliteRepository,
  type SqliteRepositoryOptions,
} from './index.ts';
import { JsonFileRepository } from './jsonFile.ts';
import { SealedTexts } from './secrets.ts';

const secrets = new Secrets(randomBytes(32), true);
let folder: string;
let opened: SqliteRepository[] = [];

const open = (options: Partial<SqliteRepositoryOptions> = {}): SqliteRepository => {
  const repo = createSqliteRepository({ folder, secrets, now: () => 7, ...options });
  opened.push(repo);
  return repo;
};
const snapshotWith = (fields: Partial<AppSnapshot>): AppSnapshot => ({ ...defaultSnapshot(), ...fields });
const edit = (sql: string, ...values: (string | number)[]) => {
  const db = new DatabaseSync(path.join(folder, 'evu.db'));
  db.prepare(sql).run(...values);
  db.close();
};
const damagedRows = (repo: SqliteRepository) =>
  repo.db.prepare('SELECT "table", key, text, time FROM damaged_rows ORDER BY rowid').all();
/** Everything in the folder as one text. */
const allBytes = () =>
  readdirSync(folder)
    .map((name) => readFileSync(path.join(folder, name), 'latin1'))
    .join('\n');

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'evu-state-'));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  for (const { db } of opened) if (db.isOpen) db.close();
  opened = [];
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

const aPlugin = (settings: Record<string, string>) =>
  InstalledPlugin.parse({
    pluginId: 'p',
    manifest: {
      id: 'p',
      name: 'P',
      version: '1.0.0',
      contributes: { settings: [{ key: 'token', label: 'Token', type: 'secret' }] },
    },
    installPath: '/p',
    origin: { kind: 'folder', value: '/src' },
    enabled: true,
    installedAt: '2026-01-01T00:00:00.000Z',
    warnings: [],
    settings,
  });
const aBot = (id: string) =>
  Bot.parse({ id, name: id, avatar: { glyph: 'bot', accent: 'blue' }, createdAt: 1, updatedAt: 1 });
const aMessage = (id: string, fields: Partial<BotMessage> = {}) =>
  BotMessage.parse({
    id,
    conversationId: 'c',
    botId: 'b',
    role: 'user',
    text: `text of ${id}`,
    runId: 'r',
    createdAt: 5,
    ...fields,
  });

const vercel = (accessToken: string) => ({
  id: 'v',
  name: 'Web',
  authMode: 'token' as const,
  accessToken,
  teamId: null,
  projectId: null,
  projectName: null,
  notes: '',
});

test('a new file loads as the default state; a saved state comes back whole and in its order', async () => {
  const repo = open();
  expect(await repo.load()).toEqual(defaultSnapshot());
  expect(repo.db.prepare('SELECT count(*) AS n FROM meta').get()).toEqual({ n: 0 });

  const snapshot = snapshotWith({
    workspaces: [aWorkspace(), aWorkspace({ id: 'w2', closed: true, appUrl: 'http://localhost:3000' })],
    activeWorkspaceId: 'w2',
    missions: [aMission({ startedAt: 3, figmaSourceIds: ['f'] }), aMission({ id: 'm2', startedAt: 2 })],
    panes: [aPane({ id: 'z' }), aPane({ id: 'a' })],
    closedPanes: [ClosedPanes.parse(aPane({}))],
    tasks: [aTask({ order: 1 }), aTask({ id: 't2', order: 2 })],
    boardColumns: [aColumn()],
    boardCards: [aCard({ id: 'z', order: 0 }), aCard({ id: 'a', order: 0 })],
    memory: [
      { key: 'k', value: 'v', scope: 'mission', missionId: null, updatedAt: 1 },
      { key: 'k', value: 'of w1', scope: 'workspace', missionId: null, workspaceId: 'w1', updatedAt: 1 },
      { key: 'k', value: 'of w2', scope: 'workspace', missionId: null, workspaceId: 'w2', updatedAt: 1 },
    ],
    bots: [aBot('b')],
    botGrants: [{ fromBotId: 'b', toBotId: 'c', mode: 'deny', createdAt: 1, updatedAt: 1 }],
    plugins: [aPlugin({ token: 'secret' })],
    onboarded: true,
  });
  repo.save(snapshot);
  repo.save(snapshot);
  expect(await open().load()).toEqual(snapshot);
  expect(repo.serviceCredentials).toEqual(open().serviceCredentials);
});

test('notes keep their project when an earlier version has saved them, which knows of none', async () => {
  const memory = [
    { key: 'k', value: 'of all', scope: 'workspace' as const, missionId: null, updatedAt: 1 },
    { key: 'k', value: 'of w1', scope: 'workspace' as const, missionId: null, workspaceId: 'w1', updatedAt: 1 },
  ];
  open().save(snapshotWith({ memory }));
  edit('UPDATE memory SET workspace_id = NULL');
  expect((await open().load()).memory).toEqual(memory);
});

test('what was said and reported in a mission outlives the app, until the mission is deleted', () => {
  const said = [{ from: 'user' as const, text: 'Stop' }];
  const report = { id: 'r1', missionId: 'm1', paneId: 'p1', paneLabel: 'dev', cardId: null, needsDecision: null };
  const reports = [{ ...report, status: 'done' as const, summary: 'Built', createdAt: 1, read: false }];
  open().putMissionTalk('m1', said);
  open().putMissionReports('m1', reports);
  const line = { missionId: 'm1', role: 'user', kind: 'message', text: 'Stop' } as const;
  const chat = [1, 2, 3].map((at) => ({ ...line, id: `c${at}`, at }));
  for (const message of chat) open().addMissionChat(message, 2);
  const kept = () => [open().getMissionTalk('m1'), open().getMissionReports('m1'), open().getMissionChat('m1')];
  expect(kept()).toEqual([said, reports, chat.slice(1)]);
  open().deleteMissionLists('m1');
  expect(kept()).toEqual([[], [], []]);
});

test('a folder that is made for the state, and every file in it, is for its owner alone', () => {
  const made = path.join(folder, 'data');
  open({ folder: made }).save(defaultSnapshot());
  const rights = (name: string) => statSync(path.join(made, name)).mode & 0o777;
  expect(['.', 'evu.db', 'evu.db-wal', 'evu.db-shm'].map(rights)).toEqual([0o700, 0o600, 0o600, 0o600]);
});

test('a save writes the dirty domains and rows only, and all of them or none', async () => {
  const repo = open();
  const snapshot = snapshotWith({
    boardCards: [aCard({ id: 'a' }), aCard({ id: 'b' }), aCard({ id: 'c' })],
    missions: [aMission()],
  });
  repo.save(snapshot);
  snapshot.boardCards = [aCard({ id: 'a', title: 'new' }), aCard({ id: 'b', title: 'new' }), aCard({ id: 'd' })];
  snapshot.missions = [];
  repo.save(snapshot, new Map([['boardCards', new Set(['a', 'c', 'd'])]]));
  const stored = await open().load();
  expect(stored.missions).toHaveLength(1);
  expect(stored.boardCards.map(({ id, title }) => `${id} ${title}`)).toEqual(['a new', 'b Card', 'd Card']);

  snapshot.boardCards = [];
  snapshot.onboarded = undefined as never; // SQLite refuses it, after the cards have been deleted
  expect(() => repo.save(snapshot)).toThrow(/meta.value/);
  expect((await open().load()).boardCards).toHaveLength(3);
});

test('damaged rows and values are set aside word for word, and the rest loads', async () => {
  open().save(
    snapshotWith({
      boardCards: [aCard({ id: 'good' }), aCard({ id: 'half' })],
      missions: [aMission(), aMission({ id: 'foo', figmaSourceIds: ['f'] })],
      workspaces: [aWorkspace({ vercelConnections: [vercel('')] })],
      settings: { ...defaultSnapshot().settings, gridLayout: '3x3' },
      onboarded: true,
    }),
  );
  const half = JSON.stringify(aCard({ id: 'half' })).slice(0, 100);
  const foo = JSON.stringify({ ...aMission({ id: 'foo' }), status: 'foo' });
  edit("UPDATE board_cards SET data = ? WHERE id = 'half'", half);
  edit("UPDATE missions SET data = ? WHERE id = 'foo'", foo);
  edit("UPDATE missions SET figma_source_ids_json = '[1' WHERE id = 'm1'");
  edit("UPDATE meta SET value = '{' WHERE key = 'onboarded'");
  edit("UPDATE meta SET value = json_set(value, '$.locale', 'fr') WHERE key = 'settings'");

  const repo = open();
  const snapshot = await repo.load();
  expect(snapshot.boardCards.map(({ id }) => id)).toEqual(['good']);
  expect(snapshot.missions.map(({ id }) => id)).toEqual(['m1']);
  expect(snapshot.settings).toEqual({ ...defaultSnapshot().settings, gridLayout: '3x3' });
  expect(snapshot.workspaces).toHaveLength(1);
  const kept = damagedRows(repo);
  expect(kept.filter(({ table }) => table !== 'meta')).toEqual([
    { table: 'missions', key: 'm1.figma_source_ids_json', text: '[1', time: 7 },
    { table: 'missions', key: 'foo', text: foo, time: 7 },
    { table: 'board_cards', key: 'half', text: half, time: 7 },
  ]);
  expect(kept.flatMap(({ table, key }) => (table === 'meta' ? [key] : []))).toEqual(['settings', 'onboarded']);
  expect(repo.problems()).toEqual([
    expect.stringContaining('Some settings could not be read'),
    expect.stringContaining('(3: missions, board_cards)'),
  ]);

  const again = open();
  expect(await again.load()).toEqual(snapshot);
  expect(damagedRows(again)).toEqual(kept);
  expect(again.problems()).toEqual([]);
});

test('secrets lie sealed in the file, survive a start without the keyring, and are read from older files', async () => {
  const snapshot = snapshotWith({
    settings: { ...defaultSnapshot().settings, openaiApiKey: 'OPENAI-KEY' },
    workspaces: [aWorkspace({ vercelConnections: [vercel('VERCEL-TOKEN')] })],
    plugins: [aPlugin({ token: 'PLUGIN-TOKEN' })],
  });
  open({ accessKey: 'ACCESS-KEY' }).save(snapshot);
  for (const secret of ['OPENAI-KEY', 'VERCEL-TOKEN', 'PLUGIN-TOKEN', 'ACCESS-KEY']) {
    expect(allBytes()).not.toContain(secret);
  }

  const withoutKeyring = open({ secrets: null });
  const closed = await withoutKeyring.load();
  expect(closed.settings.openaiApiKey).toBe('');
  expect(withoutKeyring.serviceCredentials.key).toBe('');
  closed.settings = { ...closed.settings, geminiApiKey: 'NEW-KEY' };
  expect(withoutKeyring.losesSecrets).toBe(false);
  withoutKeyring.save(closed);
  expect(withoutKeyring.losesSecrets).toBe(true);
  expect(allBytes()).not.toContain('NEW-KEY');

  const repo = open();
  expect(await repo.load()).toEqual(snapshot);
  expect(repo.serviceCredentials.key).toBe('ACCESS-KEY');

  edit("UPDATE meta SET value = json_set(value, '$.openaiApiKey', 'CLEAR') WHERE key = 'settings'");
  const unsealed = open({ secrets: null });
  unsealed.save(await unsealed.load());
  expect(unsealed.losesSecrets).toBe(false);
  for (const { db } of opened) db.close(); // a reader would keep the old text in the log
  expect((await open().load()).settings.openaiApiKey).toBe('CLEAR');
  expect(allBytes()).not.toContain('CLEAR');
});

test('an access key that is given at a start without the keyring is used, and never written', async () => {
  open({ accessKey: 'OLD-KEY' }).save(defaultSnapshot());
  const repo = open({ secrets: null, accessKey: 'NEW-KEY' });
  expect(repo.serviceCredentials.key).toBe('NEW-KEY');
  repo.save(await repo.load());
  expect(allBytes().includes('NEW-KEY')).toBe(false);
  expect(open().serviceCredentials.key).toBe('OLD-KEY');
});

test('an old state.json is taken over once, without its invalid entries, and then holds no clear secret', async () => {
  const file = path.join(folder, 'state.json');
  const { voiceProvider: _, ...settings } = { ...defaultSnapshot().settings, openaiApiKey: 'OPENAI-KEY' };
  const squad = { id: 's', name: 'Squad' };
  const old = {
    ...snapshotWith({
      missions: [aMission()],
      workspaces: [aWorkspace({ vercelConnections: [vercel('VERCEL-TOKEN')] })],
      plugins: [aPlugin({ token: 'PLUGIN-TOKEN' })],
    }),
    settings,
    customSquads: [squad],
    unknownKey: 1,
  };
  writeFileSync(file, JSON.stringify(old));

  const repo = open();
  const snapshot = await repo.load();
  expect(snapshot).toEqual({
    ...snapshotWith({ missions: old.missions, workspaces: old.workspaces, plugins: old.plugins }),
    settings: { ...settings, voiceProvider: 'groq' },
  });
  expect(damagedRows(repo)).toEqual([{ table: 'custom_squads', key: '0', text: JSON.stringify(squad), time: 7 }]);
  for (const secret of ['OPENAI-KEY', 'VERCEL-TOKEN', 'PLUGIN-TOKEN']) expect(allBytes()).not.toContain(secret);
  const rewritten = JSON.parse(readFileSync(file, 'utf8'));
  expect(rewritten).toMatchObject({ unknownKey: 1, customSquads: [squad], missions: old.missions });

  writeFileSync(file, JSON.stringify(defaultSnapshot()));
  expect(await open().load()).toEqual(snapshot);
});

test.each([
  ['in a record', (text: string) => text.slice(0, text.indexOf('"m2"') + 9), ['m1']],
  ['behind a record', (text: string) => text.slice(0, text.lastIndexOf('}', text.indexOf('"m3"')) + 1), ['m1', 'm2']],
  ['by a shorter one, over its beginning', (text: string) => `${text}1}, {"id": "m4"}]}`, ['m1', 'm2', 'm3']],
  ['to nothing but zeros', (text: string) => '\0'.repeat(text.length), []],
])(
  'an old state.json that was cut short %s stays as it is; its whole records go on, and the person hears of it',
  async (_, harm, kept) => {
    const file = path.join(folder, 'state.json');
    const missions = ['m1', 'm2', 'm3'].map((id) => aMission({ id, name: `"[{,}]\\" ${id}` }));
    const cut = harm(JSON.stringify(snapshotWith({ workspaces: [aWorkspace()], missions }), null, 2));
    writeFileSync(file, cut, { mode: 0o644 });
    const repo = open();
    const snapshot = await repo.load();
    expect(snapshot.missions).toEqual(missions.filter(({ id }) => kept.includes(id)));
    expect(snapshot.workspaces).toHaveLength(Math.min(kept.length, 1));
    expect(repo.problems()).toEqual([expect.stringContaining(`kept as ${file}`)]);
    expect(readFileSync(file, 'utf8')).toBe(cut);
    expect(statSync(file).mode & 0o777).toBe(0o600);
    const next = open();
    expect(await next.load()).toEqual(snapshot);
    expect(next.problems()).toEqual([]);
  },
);

test('the readable file for development keeps the state, sealed too, and a copy of what it cannot read', async () => {
  const repo = () => new JsonFileRepository(folder, new SealedTexts(secrets));
  const settings = { ...defaultSnapshot().settings, openaiApiKey: 'OPENAI-KEY' };
  const snapshot = snapshotWith({ settings, missions: [aMission()], plugins: [aPlugin({ token: 'PLUGIN-TOKEN' })] });
  repo().save(snapshot);
  expect(allBytes()).not.toMatch(/OPENAI-KEY|PLUGIN-TOKEN/);
  expect(await repo().load()).toEqual(snapshot);
  writeFileSync(path.join(folder, 'state.json'), '{"missions":');
  expect(await repo().load()).toEqual(defaultSnapshot());
  expect(readFileSync(path.join(folder, 'state.json.damaged'), 'utf8')).toBe('{"missions":');
});

test('"ask" grants of older versions become peers that the bot asks about, in the file too', async () => {
  open().save(snapshotWith({ bots: [aBot('a'), aBot('b')] }));
  const grant = { fromBotId: 'a', toBotId: 'b', mode: 'ask', createdAt: 1, updatedAt: 1 };
  edit('INSERT INTO bot_grants VALUES (?, ?, ?)', 'a', 'b', JSON.stringify(grant));
  const repo = open();
  const { bots, botGrants } = await repo.load();
  expect(bots.map(({ delegation }) => delegation.askPeers)).toEqual([['b'], []]);
  expect(botGrants).toEqual([]);
  expect(repo.db.prepare('SELECT * FROM bot_grants').all()).toEqual([]);
  expect(damagedRows(repo)).toEqual([]);
});

test('transcripts keep the order of their messages, page by page', () => {
  const repo = open();
  for (const id of ['1', '2', '3', '4', '5']) repo.appendBotMessage(aMessage(id));
  const page = (before?: string) => {
    const { messages, hasMore } = repo.listBotMessages({ conversationId: 'c', before, limit: 2 });
    return `${messages.map(({ id }) => id).join()} ${hasMore}`;
  };
  expect([page(), page('4'), page('2'), page('unknown')]).toEqual(['4,5 true', '2,3 true', '1 false', '4,5 true']);
  repo.updateBotMessage(aMessage('4', { text: 'new' }));
  open().appendBotMessage(aMessage('3'));
  expect(
    repo.listBotMessages({ conversationId: 'c', limit: 9 }).messages.map(({ id, text }) => `${id} ${text}`),
  ).toEqual(['1 text of 1', '2 text of 2', '4 new', '5 text of 5', '3 text of 3']);
  expect(repo.deleteBotMessages('c')).toBe(5);
});

test('damaged messages are left out of their page, and the older ones can still be reached', () => {
  const repo = open();
  for (const id of ['1', '2', '3', '4', '5']) repo.appendBotMessage(aMessage(id));
  edit("UPDATE bot_messages SET data = substr(data, 1, 20) WHERE id = '2'");
  edit("UPDATE bot_messages SET data = json_set(data, '$.role', 'foo') WHERE id = '4'");
  const page = (before?: string) => repo.listBotMessages({ conversationId: 'c', before, limit: 3 });
  expect(page()).toEqual({ messages: [aMessage('3'), aMessage('5')], hasMore: true });
  expect(page('3')).toEqual({ messages: [aMessage('1')], hasMore: false });
});

test('the header of a conversation follows its messages after a crash', async () => {
  const header = (fields: Partial<BotConversation>) =>
    BotConversation.parse({ id: 'c', botId: 'b', createdAt: 1, updatedAt: 1, ...fields });
  const [sent, waiting] = ['sent', 'waiting'].map((name) => {
    return { id: randomUUID(), kind: 'file' as const, name, mimeType: 'text/plain', bytes: 1 };
  });
  const repo = open();
  repo.save(
    snapshotWith({
      botConversations: [
        header({ messageCount: 2, draftAttachments: [sent!, waiting!] }),
        header({ id: 'empty', messageCount: 4, title: 'T' }),
      ],
    }),
  );
  repo.appendBotMessage(aMessage('1', { role: 'bot' }));
  repo.appendBotMessage(aMessage('2', { text: '  one two\nthree 4 5 6 7 8 9' }));
  repo.appendBotMessage(aMessage('3', { createdAt: 3, attachments: [sent!] }));
  expect((await open().load()).botConversations).toEqual([
    header({ messageCount: 3, lastMessageAt: 3, title: 'one two three 4 5 6 7 8', draftAttachments: [waiting!] }),
    header({ id: 'empty', title: 'T' }),
  ]);
});

test('harnesses and journeys are kept by schedule, and a key once in each', () => {
  const repo = open();
  const harness = emptyBotHarness('s', 'b', '2026-01-01T00:00:00.000Z');
  repo.putBotHarness(harness);
  repo.putBotHarness({ ...harness, enabled: false });
  expect(open().getBotHarness('s')).toEqual({ ...harness, enabled: false });
  expect([repo.deleteBotHarness('s'), repo.deleteBotHarness('s'), repo.getBotHarness('s')]).toEqual([
    true,
    false,
    null,
  ]);

  const entity = (id: string, scheduleId: string, key: string) =>
    BotJourneyEntity.parse({
      id,
      scheduleId,
      botId: 'b',
      key,
      label: 'L',
      notes: '',
      lastStepRun: 0,
      stageId: 'lead',
      status: 'active',
      nextActionAt: null,
      stageEnteredAt: 1,
      timeline: [],
      compacted: null,
      corrections: {},
      origin: 'bot',
      createdAt: 1,
      updatedAt: 1,
    });
  repo.putBotJourneyEntity(entity('1', 's', 'a'));
  repo.putBotJourneyEntity(entity('2', 'other', 'a'));
  expect(() => repo.putBotJourneyEntity(entity('3', 's', 'a'))).toThrow(/UNIQUE/);
  repo.putBotJourneyEntity(entity('1', 's', 'b'));
  expect(repo.findBotJourneyEntityByKey('s', 'b')?.id).toBe('1');
  expect(repo.deleteBotJourney('s')).toBe(true);
  expect([repo.listBotJourneyEntities('s'), repo.listBotJourneyEntities('other').length]).toEqual([[], 1]);
});

test("damaged notes of a bot are kept word for word, and stand in nobody's way", () => {
  const repo = open();
  const harness = emptyBotHarness('s', 'b', '2026-01-01T00:00:00.000Z');
  repo.putBotHarness(harness);
  const broken = JSON.stringify({ ...harness, runs: [{ odd: true }] });
  edit('UPDATE bot_harness SET data = ?', broken);
  edit("INSERT INTO bot_journey_entities VALUES ('1', 's', 'ann', 'half', 1)");
  expect([repo.getBotHarness('s'), repo.getBotHarness('s')]).toEqual([harness, harness]);
  expect(repo.findBotJourneyEntityByKey('s', 'ann')).toBeNull();
  repo.putBotJourneyEntity({ id: '2', scheduleId: 's', key: 'ann', updatedAt: 2 } as BotJourneyEntity);
  expect(damagedRows(repo)).toMatchObject([
    { table: 'bot_harness', key: 's', text: broken },
    { table: 'bot_journey_entities', key: 's', text: 'half' },
  ]);
  repo.deleteBotHarness('s');
  repo.deleteBotJourney('s');
  expect(damagedRows(repo)).toEqual([]);
});

const overwrite = (name: string) => (file: string) => {
  const db = new DatabaseSync(file);
  const root = db.prepare('SELECT rootpage FROM sqlite_schema WHERE name = ?').get(name);
  db.close();
  const start = (Number(root!.rootpage) - 1) * 4096;
  writeFileSync(file, readFileSync(file).fill(0xff, start, start + 4096));
};

test.each<[string, (file: string, size: number) => void, number]>([
  ['was cut short', (file, size) => truncateSync(file, size / 2), 100],
  ['has a hole', (file, size) => writeFileSync(file, readFileSync(file).fill(0, size / 2, size / 2 + 8192)), 900],
  ['is damaged where only a save comes', overwrite('sqlite_autoindex_memory_1'), 1000],
  ['has lost its settings', overwrite('meta'), 1000],
  [
    'describes a table wrongly',
    (file) =>
      writeFileSync(
        file,
        readFileSync(file, 'latin1').replaceAll('TABLE custom_squads', 'TABLE !ustom_squads'),
        'latin1',
      ),
    1000,
  ],
  ['is no state file any more', (file) => writeFileSync(file, 'x'.repeat(9000)), 0],
])('of a state file that %s, all goes on that can be read', async (_, harm, atLeast) => {
  const notes = Array.from({ length: 1000 }, (_, at) => ({
    key: `note ${at}`,
    value: 'tea'.repeat(100),
    scope: 'workspace' as const,
    workspaceId: 'w1',
    missionId: null,
    updatedAt: at,
  }));
  const first = open();
  first.save(snapshotWith({ workspaces: [aWorkspace()], memory: notes }));
  first.db.close();
  const file = path.join(folder, 'evu.db');
  harm(file, statSync(file).size);
  const harmed = readFileSync(file);

  const { repository, snapshot } = await openRepository({ folder, secrets, now: () => 7 });
  opened.push(repository);
  expect(snapshot.workspaces).toHaveLength(atLeast > 0 ? 1 : 0);
  expect(snapshot.memory.length).toBeGreaterThanOrEqual(atLeast);
  expect(repository.problems()[0]).toContain(`${file}.damaged-7`);
  expect(readFileSync(`${file}.damaged-7`).equals(harmed)).toBe(true);
  repository.save(snapshot);
  repository.db.close();

  const next = await openRepository({ folder, secrets });
  opened.push(next.repository);
  expect(next.snapshot.memory).toHaveLength(snapshot.memory.length);
  expect(next.repository.problems()).toEqual([]);
});

test('a state file that cannot be opened now stays as it is, and the person reads what to do', async () => {
  mkdirSync(path.join(folder, 'evu.db'));
  await expect(openRepository({ folder, secrets })).rejects.toThrow(/evu\.db \(EISDIR.*start it again/);
  expect(readdirSync(folder)).toEqual(['evu.db']);
});
