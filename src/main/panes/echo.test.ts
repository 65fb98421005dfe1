import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { expect, test } from 'vitest';
import { paneRecord } from '../../../test/support/paneRecord.ts';
import { HalvekPaneService, MaestroPaneService } from './echo.ts';
import { PaneRouter } from './router.ts';
import { oneEngine } from './testing.ts';
import { followLanguage } from '../common/sentences.ts';

followLanguage(() => 'pt-BR');

test('a message to the maestro is shown once it has arrived, and a lost one is reported', async () => {
  const events: PaneEvent[] = [];
  const maestros = new MaestroPaneService((event) => events.push(event));
  const panes = new PaneRouter(oneEngine(maestros));
  await panes.create(paneRecord({ missionId: 'm' }));
  let runs = true;
  maestros.attachMaestroSender((missionId, text) => runs && missionId === 'm' && text === 'olá');
  maestros.push('m', 'plan\r\n');
  maestros.push('other', 'lost');

  expect(await panes.send('pane', 'olá')).toBe('taken');
  runs = false;
  expect(await panes.send('pane', 'olá')).toBe('takenBack');
  expect(panes.scrollback('pane')).toMatch(
    /^plan\r\n\r\n.*❯ usuário:.* .*olá.*\r\n\r\n\r\n.*✗ o maestro não está mais/,
  );

  await panes.close('pane');
  const before = events.length;
  maestros.push('m', 'late');
  maestros.setStatus('m', 'done');
  expect([events.length, panes.scrollback('pane')]).toEqual([before, '']);
});

test('the assistant takes messages once it is there', async () => {
  const assistant = new HalvekPaneService(() => {});
  const panes = new PaneRouter(oneEngine(assistant));
  await panes.create(paneRecord());
  expect(await panes.send('pane', 'hi')).toBe('takenBack');
  expect(panes.scrollback('pane')).toBe('');
  assistant.attachSender(async () => true);
  expect(await panes.send('pane', 'hi')).toBe('taken');
  expect(panes.scrollback('pane')).toContain('❯ user:');
});
