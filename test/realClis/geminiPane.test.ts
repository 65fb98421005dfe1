import type { Pane } from '@halvek/shared/domain/pane';
import { expect, test } from 'vitest';
import { leadByHand } from './byHand.ts';

const QUESTIONS = [
  {
    question: 'Which sizes?',
    header: 'Size',
    type: 'choice',
    multiSelect: true,
    options: ['Small', 'Large'].map((label) => ({ label, description: `The ${label} one` })),
  },
  { question: 'What name?', header: 'Name', type: 'text', placeholder: 'A name' },
];

test('a Gemini pane asks for ticks, a text, and whether all is right', async () => {
  const { tool, call } = await leadByHand(({ prompts, results }) => {
    const asks = prompts.at(-1)!.endsWith('Ask me') && results.length === 0;
    return asks ? { call: 'ask_user', args: { questions: QUESTIONS } } : { say: `Noted: ${results.join()}` };
  });
  const { paneId } = await tool('pane_create', { adapter: 'gemini' });
  await tool('pane_send', { paneId, prompt: 'Ask me' });
  for (const [question, answer] of [
    ['Which sizes?', { choice: 2 }],
    ['What name?', { text: 'Zoe' }],
    ['Review your answers:\nSize → Large\nName → Zoe', { choice: 1 }],
  ] as const) {
    expect((await tool('pane_wait', { paneId })).question).toContain(question);
    expect(await tool('pane_send', { paneId, prompt: 'Not now' })).toMatchObject({ code: 'PANE_WAITING' });
    expect(await tool('pane_answer', { paneId, ...answer })).toMatchObject({ ok: true });
  }
  expect(await tool('pane_wait', { paneId })).toMatchObject({ status: 'idle' });
  expect((await tool('pane_read', { paneId })).output).toMatch(/Noted: .*Large.*Zoe/);
  const { panes } = await call('app.snapshot');
  expect(panes.find((pane: Pane) => pane.id === paneId).metrics).toMatchObject({
    turns: 1,
    requests: 2,
    contextTokens: 3000,
  });

  await call('pane.write', paneId, '\x1b[O'); // the person goes to another pane, for which this one makes room
  await call('pane.resize', paneId, 90, 20);
  expect(await tool('pane_send', { paneId, prompt: 'Thanks' })).toMatchObject({ ok: true });
});
