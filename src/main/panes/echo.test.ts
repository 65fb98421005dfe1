import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { expect, test } from 'vitest';
import { paneRecord } from '../../../test/support/paneRecord.ts';
import { HalvekPaneService, MaestroPaneService } from './echo.ts';
import { followLanguage } from '../common/sentences.ts';

followLanguage(() => 'pt-BR');

test('a message to the maestro is shown once it has arrived, and a lost one is reported', async () => {
  const events: PaneEvent[] = [];
  const panes = new MaestroPaneService((event) => events.push(event));
  await panes.create({}, paneRecord({ missionId: 'm' }));
  let runs = true;
  panes.attachMaestroSender((missionId, text) => runs && missionId === 'm' && text === 'olá');
  panes.push('m', 'plan\r\n');
  panes.push('other', 'lost');

  expect(await panes.send('pane', 'olá')).toBe('taken');
  runs = false;
  expect(await panes.send('pane', 'olá')).toBe('takenBack');
  expect(panes.scrollback('pane')).toMatch(
    /^plan\r\n\r\n.*❯ usuário:.* .*olá.*\r\n\r\n\r\n.*✗ o maestro não está mais/,
  );

  await panes.close('pane');
  const before = events.length;
  panes.push('m', 'late');
  panes.setStatus('m', 'done');
  expect([events.length, panes.scrollback('pane')]).toEqual([before, '']);
});

test('the assistant takes messages once it is there', async () => {
  const panes = new HalvekPaneService(() => {});
  await panes.create({}, paneRecord());
  expect(await panes.send('pane', 'hi')).toBe('takenBack');
  expect(panes.scrollback('pane')).toBe('');
  panes.attachSender(async () => true);
  expect(await panes.send('pane', 'hi')).toBe('taken');
  expect(panes.scrollback('pane')).toContain('❯ user:');
});
