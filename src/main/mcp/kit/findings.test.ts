import type { SecurityGate } from '@halvek/shared/domain/board';
import { expect, test } from 'vitest';
import { aColumn } from '../../state/testing.ts';
import { findingsOn } from './findings.ts';

const COLUMNS = ['In development', 'Waiting for QA', 'In test', 'Bug', 'Done'].map((title) =>
  aColumn({ id: title, title }),
);
const move = (title: string) => ({ at: 1, actor: 'x', message: `moved to "${title}"`, kind: 'move' as const });
const note = (message: string, actor = 'qa') => ({ at: 1, actor, message, kind: 'note' as const });
const report = (status: string) => ({
  at: 1,
  actor: 'qa',
  message: `report [${status}]: Sum`,
  kind: 'report' as const,
});
const wrong = note('The sum is wrong');
const sentBack = [move('Waiting for QA'), move('In test'), wrong, wrong, move('Bug'), report('failed')];
const early = [note('Begun', 'dev'), report('done')];
const failed: SecurityGate = {
  status: 'failed',
  at: 1,
  by: 'sec',
  summary: 'One hole',
  findings: [{ severity: 'high', title: 'SQL', detail: 'cart.ts:5' }],
};
const SAID = '- qa: The sum is wrong\n- qa: report [failed]: Sum';

test.each([
  ['was never checked', early, null, ''],
  ['came back', [...early, ...sentBack], null, SAID],
  ['came back twice', [...sentBack, move('In development'), ...sentBack], null, SAID],
  ['is being mended', [...sentBack, move('In development')], null, SAID],
  ['was handed in again', [...sentBack, move('Waiting for QA')], null, ''],
  ['came back from the audit', [move('Bug')], failed, '- One hole\n- high: SQL. cart.ts:5'],
])('a card that %s', (_what, activity, securityGate, expected) => {
  expect(findingsOn({ missionId: 'm1', activity, securityGate }, COLUMNS).replace(/^.*found:\n/, '')).toBe(expected);
});
