import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { dropFolder } from '../state/board/evidence.ts';
import { aCard, aMission, aPane, testState } from '../state/testing.ts';
import { EvidenceWatcher } from './evidence.ts';
import { speakPortuguese } from '../state/testLanguage.ts';

speakPortuguese();

let folder: string;
let watcher: EvidenceWatcher;
let log: string[];

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'evu-evidence-'));
  log = [];
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((line: string) => void log.push(line));
  }
});
afterEach(() => {
  watcher.stop();
  rmSync(folder, { recursive: true, force: true });
  vi.restoreAllMocks();
});

const write = (name: string, text: string) => {
  const file = path.join(folder, 'work/.evu/evidence', name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
};

/** Three executors in one folder, of which these hold a card each. */
const mission = (holders = ['p2']) => {
  const cwd = path.join(folder, 'work');
  const panes = ['p1', 'p2', 'p3'].map((id) => aPane({ id, label: `pane-${id}`, missionId: 'm1', cwd }));
  const cards = holders.map((id) => aCard({ id: `card-${id}`, assigneePaneId: id }));
  const fixture = testState(
    { missions: [aMission()], panes, boardCards: cards },
    { folders: { boardAttachments: path.join(folder, 'attachments') } },
  );
  const { state, snapshot } = fixture;
  const watch = () => {
    watcher = new EvidenceWatcher({
      snapshot: () => state.get(),
      attach: (...file) => state.board.boardCardAttach(...file),
      attachToMission: (...file) => state.board.missionAttach(...file),
      note: (cardId, note, actor) => state.board.boardCardUpdate(cardId, { note }, actor),
    });
    watcher.sync();
  };
  const titles = (cardId: string) =>
    snapshot.boardCards
      .find(({ id }) => id === cardId)!
      .attachments.map(({ title }) => title.replace('Evidência: ', ''));
  /** What a card gets, in any order. */
  const gets = (cardId: string, ...names: string[]) =>
    expect.poll(() => titles(cardId).toSorted()).toEqual(names.toSorted());
  return { ...fixture, watch, titles, gets };
};

test('what an executor leaves in its folder gets onto its card', async () => {
  const { watch, gets, snapshot } = mission();
  watch();
  write('shot.PNG', 'image');
  write('1/2/3/deep.log', 'x');
  write('1/2/3/4/deeper.log', 'x');
  write('report.pdf', 'x');
  write('empty.png', '');
  write('long.txt', 'x'.repeat(10 * 1024 * 1024 + 1));
  await gets('card-p2', 'deep.log', 'shot.PNG');
  const notes = () =>
    snapshot.boardCards[0]!.activity.filter(
      ({ actor, message }) => actor === 'pane-p2' && message === 'evidência detectada em .evu/evidence/1/2/3/deep.log',
    );
  expect(log.filter((line) => line.includes('above the attachment cap'))).toHaveLength(1);

  write('1/2/3/deep.log', 'x, and what was written later');
  write('shot.PNG', 'another image');
  await gets('card-p2', 'deep.log', 'shot.PNG', 'shot.PNG');
  const copy = snapshot.boardCards[0]!.attachments.find(({ title }) => title.endsWith('deep.log'))!;
  await expect.poll(() => readFileSync(copy.path, 'utf8')).toBe('x, and what was written later');

  // Whoever empties the folder before a new run ends its watch.
  rmSync(path.join(folder, 'work/.evu'), { recursive: true });
  write('again.png', 'image');
  await gets('card-p2', 'deep.log', 'shot.PNG', 'shot.PNG', 'again.png');
  expect(notes()).toHaveLength(1);
});

test('files of one name are told apart, and a restart brings nothing twice, nor to a later card', async () => {
  const { watch, gets, snapshot, titles } = mission(['p2', 'p3']);
  write('login/test.log', 'passed');
  write('search/test.log', 'passed');
  write(`${path.basename(dropFolder('pane-p3', 'card-p3'))}/test.log`, 'passed');
  watch();
  await gets('card-p3', 'test.log');
  await expect.poll(() => snapshot.missions[0]!.evidence).toHaveLength(2);

  watcher.stop();
  for (const file of snapshot.missions[0]!.evidence) delete file.source; // as an earlier version has kept them
  snapshot.boardCards = [aCard({ id: 'new', assigneePaneId: 'p2' }), snapshot.boardCards[1]!];
  watch();
  for (const name of ['new.log', 'last.log']) {
    write(name, 'passed');
    await expect.poll(() => snapshot.missions[0]!.evidence.at(-1)?.title).toBe(`Evidência: ${name}`);
  }
  expect(snapshot.missions[0]!.evidence).toHaveLength(4);
  expect([titles('new'), titles('card-p3')]).toEqual([[], ['test.log']]);
});

test('a file that could not be attached is tried again', async () => {
  const { watch, gets, state } = mission();
  vi.spyOn(state.board, 'boardCardAttach').mockRejectedValueOnce(new Error('disk full'));
  write('shot.png', 'image');
  watch();
  await expect.poll(() => log.join()).toContain('shot.png: disk full');
  write('other.png', 'image');
  await gets('card-p2', 'shot.png', 'other.png');
});

test('a link in a cloned project brings no files from elsewhere', async () => {
  const { watch, titles } = mission();
  mkdirSync(path.join(folder, 'private'));
  writeFileSync(path.join(folder, 'private/letter.txt'), 'x');
  mkdirSync(path.join(folder, 'work/.evu'), { recursive: true });
  symlinkSync(path.join(folder, 'private'), path.join(folder, 'work/.evu/evidence'));
  watch();
  await wait(300);
  expect(titles('card-p2')).toEqual([]);
});
