import { expect, test } from 'vitest';
import { buildBrief, composeMissionBrief, SCHEDULED_RESUME_BLOCK, SCHEDULED_RUN_BLOCK } from './brief.ts';

const plain = { brief: 'Add a page', stack: '', attachments: '', memory: ' \n', resumeContext: '' };
const start = { missionId: 'm1', brief: 'Add a page', maxUsd: null, e2e: false, scheduled: false, resuming: false };

test('the brief holds only the blocks that say something', () => {
  expect(composeMissionBrief(plain)).toBe('Add a page');
  expect(
    composeMissionBrief({
      ...plain,
      stack: '\n\n[S]\n',
      attachments: '\n\n[A]\n',
      memory: '\n## Stack',
      resumeContext: 'R',
    }),
  ).toBe('Add a page\n\n[S]\n\n\n[A]\n\n\n[PROJECT MEMORY — what is already known about this project]\n## Stack\n\nR');
});

test('the first turn names the mission and its ceiling', () => {
  expect(buildBrief(start)).toBe(
    "missionId: m1\n\nUSER'S BRIEF:\nAdd a page\n\nNo cost ceiling set, but be economical.",
  );
  expect(buildBrief({ ...start, maxUsd: 0 })).toMatch(
    /\n\nCost ceiling for this mission: \$0\.00\. The app aborts automatically if it is exceeded\.$/,
  );
});

test('a scheduled run is started once, and then continued', () => {
  const first = buildBrief({ ...start, e2e: true, scheduled: true });
  expect(first).toContain('\n\nEND-TO-END TEST FLOW REQUESTED\n');
  expect(first.endsWith(`\n\n${SCHEDULED_RUN_BLOCK}`)).toBe(true);
  expect(buildBrief({ ...start, scheduled: true, resuming: true }).endsWith(`\n\n${SCHEDULED_RESUME_BLOCK}`)).toBe(
    true,
  );
});
