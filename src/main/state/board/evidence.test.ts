import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { MAX_BOARD_ATTACHMENT_BYTES } from '@halvek/shared/domain/board';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { aCard, aColumn, aMission, testState } from '../testing.ts';

let folder: string;
beforeEach(() => void (folder = mkdtempSync(path.join(tmpdir(), 'evu-evidence-'))));
afterEach(() => rmSync(folder, { recursive: true }));

const file = (name: string, size = 3) => {
  const made = path.join(folder, name);
  mkdirSync(path.dirname(made), { recursive: true });
  writeFileSync(made, 'abc');
  truncateSync(made, size);
  return made;
};
const setup = (boardAttachments: string | null = path.join(folder, 'store')) => {
  const kit = testState(
    { missions: [aMission()], boardColumns: [aColumn()], boardCards: [aCard()] },
    { folders: { boardAttachments } },
  );
  const { board, attachments } = kit.state;
  attachments.isDeniedAttachmentSource = (realPath) => realPath.includes('.ssh');
  const attach = (source: string, title?: string) => board.boardCardAttach('card1', source, title, 'dev-1');
  return { ...kit, board, attach };
};

test.each([
  ['Shot.PNG', '.png', 'image/png'],
  ['notes.tar.gz', '.gz', 'application/octet-stream'],
  ['odd.a_b', '', 'application/octet-stream'],
])('%s is kept as a copy of its own', async (name, extension, mimeType) => {
  const { board, attach, pushed } = setup();
  const source = file(name);
  const attachment = await attach(source, ' ');
  rmSync(source);
  expect(attachment).toMatchObject({ title: name, mimeType, addedBy: 'dev-1' });
  expect(attachment.path).toBe(path.join(folder, 'store', 'm1', 'card1', attachment.id + extension));
  expect(pushed('board:evidence')).toEqual([{ cardId: 'card1', missionId: 'm1', attachment, size: 3 }]);
  expect(await board.boardAttachmentRead('card1', attachment.id)).toEqual({
    dataUrl: `data:${mimeType};base64,YWJj`,
    mimeType,
    title: name,
  });
  rmSync(attachment.path);
  await expect(board.boardAttachmentRead('card1', attachment.id)).rejects.toMatchObject({ code: 'ATTACH_GONE' });
});

test('what must not or can not be attached is refused, and nothing is kept', async () => {
  const { attach, snapshot } = setup();
  const link = path.join(folder, 'harmless.png');
  symlinkSync(file('.ssh/id_rsa'), link);
  await expect(attach(link)).rejects.toMatchObject({ code: 'ATTACH_DENIED' });
  await expect(attach(path.join(folder, 'gone'))).rejects.toMatchObject({ code: 'ATTACH_NOT_FOUND' });
  await expect(attach(folder)).rejects.toMatchObject({ code: 'ATTACH_NOT_FOUND' });
  await expect(attach(file('big', MAX_BOARD_ATTACHMENT_BYTES + 1))).rejects.toMatchObject({
    code: 'ATTACH_TOO_LARGE',
    message: expect.stringContaining('has 10.0 MB'),
  });
  await expect(setup(null).attach(file('a.png'))).rejects.toMatchObject({ code: 'ATTACH_NO_DIR' });
  expect(existsSync(path.join(folder, 'store'))).toBe(false);
  expect(snapshot.boardCards[0]).toMatchObject({ attachments: [], activity: [] });
});

test('a file of no card is kept with its mission', async () => {
  const { board, snapshot, pushed } = setup();
  const attachment = await board.missionAttach('m1', file('a.png'), 'Shot');
  expect(snapshot.missions[0]!.evidence).toEqual([attachment]);
  expect(pushed('mission:update')).toHaveLength(1);
  expect(path.dirname(attachment.path)).toBe(path.join(folder, 'store', 'm1'));
  expect(await board.boardAttachmentRead('m1', attachment.id)).toMatchObject({ title: 'Shot', mimeType: 'image/png' });
});

test('the largest file is taken; one that has grown since is not read', async () => {
  const { board, attach } = setup();
  const attachment = await attach(file('big', MAX_BOARD_ATTACHMENT_BYTES), 'Log');
  truncateSync(attachment.path, MAX_BOARD_ATTACHMENT_BYTES + 1);
  await expect(board.boardAttachmentRead('card1', attachment.id)).rejects.toMatchObject({ code: 'ATTACH_TOO_LARGE' });
});

test('a log that has grown takes the place of its copy, but of none that others have made or been handed', async () => {
  const { board, snapshot } = setup();
  const source = file('test.log');
  const grow = (actor: string) => {
    appendFileSync(source, 'more');
    return board.boardCardAttach('card1', source, 'Log', actor);
  };
  snapshot.boardColumns.push(aColumn({ id: 'next' }));
  const first = await grow('dev-1');
  expect(await grow('dev-1')).toBe(first);
  expect(readFileSync(first.path, 'utf8')).toBe('abcmoremore');
  await grow('qa-1');
  board.boardCardMove('card1', 'next', undefined, 'dev-1');
  await grow('dev-1');
  expect(snapshot.boardCards[0]!.attachments.map(({ addedBy }) => addedBy)).toEqual(['dev-1', 'qa-1', 'dev-1']);
  expect(readFileSync(first.path, 'utf8')).toBe('abcmoremore');
});

test('a file that comes while its card is being deleted goes with it', async () => {
  const { board, attach, snapshot } = setup();
  snapshot.boardCards.push(...Array.from({ length: 200 }, (_, n) => aCard({ id: `below ${n}`, parentId: 'card1' })));
  const deleted = board.boardCardDelete('card1'); // clears the folders one by one, this card's first
  await attach(file('a.png'));
  expect(await deleted).toHaveLength(201);
  const left = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(left.map(({ name }) => name)).toEqual(['a.png']);
});

test('a card that is deleted during the copy leaves no file behind', async () => {
  const { board, attach } = setup();
  const attached = attach(file('a.png', MAX_BOARD_ATTACHMENT_BYTES)); // takes longer than the deletion
  await Promise.all([board.boardCardDelete('card1'), expect(attached).rejects.toMatchObject({ code: 'NO_CARD' })]);
  const left = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(left.map(({ name }) => name)).toEqual(['a.png']);
});
