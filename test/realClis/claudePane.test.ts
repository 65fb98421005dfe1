import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { leadByHand } from './byHand.ts';
import { DEFAULT_USAGE, type ModelRequest } from './modelServer.ts';

const question = (header: string, ...labels: string[]) => ({
  header,
  question: `Which ${header}?`,
  multiSelect: false,
  options: labels.map((label) => ({ label, description: `The ${label} one` })),
});

/** With these, the first Escape does not interrupt. */
const VIM_KEYS = { home: () => ({ '.claude/settings.json': { editorMode: 'vim' } }) };

test('a Claude pane: two questions in one call, an interrupt, prompts beside half-typed text, a restart', async () => {
  const asked: ModelRequest[] = [];
  const { call, restart, tool } = await leadByHand((request) => {
    asked.push(request);
    const prompt = request.prompts.at(-1)!;
    if (prompt.endsWith('Think for ever')) return new Promise(() => {});
    if (!prompt.endsWith('Ask me') || request.results.length > 0) return { say: 'Very well.' };
    const questions = [question('colour', 'Red', 'Blue'), question('size', 'Small', 'Large')];
    return { call: 'AskUserQuestion', args: { questions } };
  }, VIM_KEYS);
  const { paneId } = await tool('pane_create', { adapter: 'claude' });
  const pane = async () => (await call('app.snapshot')).panes.find(({ id }: any) => id === paneId);
  const lastPrompt = () => asked.at(-1)?.prompts.at(-1);

  await tool('pane_send', { paneId, prompt: 'Ask me' });
  for (const [first, choice] of [
    ['Red', 2],
    ['Small', 2],
    ['Submit answers', 1],
  ]) {
    expect((await tool('pane_wait', { paneId })).choices[0]).toContain(first);
    expect(await tool('pane_send', { paneId, prompt: 'Not now' })).toMatchObject({ code: 'PANE_WAITING' });
    expect(await tool('pane_answer', { paneId, choice })).toMatchObject({ ok: true });
  }
  expect(await tool('pane_wait', { paneId })).toMatchObject({ status: 'idle' });
  expect(asked.at(-1)!.results[0]).toMatch(/Blue.*Large/);

  await call('pane.send', paneId, 'Think for ever');
  await expect.poll(lastPrompt).toContain('Think for ever');
  await call('pane.interrupt', paneId);
  await call('pane.send', paneId, 'Something else');
  await expect.poll(lastPrompt).toContain('Something else');
  expect(asked.at(-1)!.prompts.join()).not.toContain('Think for ever');
  await expect.poll(pane).toMatchObject({ status: 'idle', metrics: { outputTokens: 3 * DEFAULT_USAGE.output } });

  await call('pane.write', paneId, 'iNever mind'); // the interrupt has left the mode in which keys are text
  await call('pane.send', paneId, 'One more');
  await expect.poll(lastPrompt).toMatch(/One more$/);
  expect(lastPrompt()).not.toContain('Never');
  // It is back.
  await expect.poll(async () => (await call('pane.scrollback', paneId)).data).toMatch(/more[^]*Never/);
  await expect.poll(pane).toMatchObject({ status: 'idle', metrics: { outputTokens: 4 * DEFAULT_USAGE.output } });

  await restart();
  await call('pane.send', paneId, 'Go on');
  await expect.poll(lastPrompt).toContain('Go on');
  expect(asked.at(-1)!.prompts.join()).toContain('Something else');
  await expect.poll(pane).toMatchObject({ status: 'idle', metrics: { outputTokens: 5 * DEFAULT_USAGE.output } });
});

test('what the person has typed to Claude is theirs again after an interruption, whatever is sent beside it', async () => {
  const asked: ModelRequest[] = [];
  const { call, tool } = await leadByHand((request) => {
    asked.push(request);
    return request.prompts.at(-1)!.endsWith('Go on') ? { say: 'Very well.' } : new Promise(() => {});
  });
  const { paneId } = await tool('pane_create', { adapter: 'claude' });
  const shown = async () => (await call('pane.scrollback', paneId)).data;
  const status = async () => (await call('app.snapshot')).panes.find(({ id }: any) => id === paneId).status;
  const interrupt = async (prompt: string) => {
    await expect.poll(() => asked.at(-1)?.prompts.at(-1)).toContain(prompt);
    await expect.poll(status).toBe('thinking');
    await call('pane.interrupt', paneId);
  };
  await expect.poll(shown).toContain('bypass');
  await call('pane.write', paneId, 'Typed');
  await expect.poll(shown).toContain('Typed');
  await call('pane.write', paneId, '\r');
  await interrupt('Typed');
  await call('pane.send', paneId, 'Sent');
  await interrupt('Sent');
  await call('pane.send', paneId, 'Go on');
  await expect.poll(status).toBe('idle');
  expect(asked.at(-1)!.prompts.join()).not.toContain('Typed');
  await call('pane.write', paneId, '\r'); // a key comes only after the text is back
  await expect.poll(() => asked.at(-1)!.prompts.at(-1)).toBe('Typed');
});

test('a Claude pane that has begun to plan asks before it goes on', async () => {
  const steps = [{ call: 'EnterPlanMode' }, { call: 'ExitPlanMode' }, { shell: 'touch built.txt' }];
  const { shop, tool } = await leadByHand(({ results }) => steps[results.length] ?? { say: 'Built.' });
  const { paneId } = await tool('pane_create', { adapter: 'claude' });
  await tool('pane_send', { paneId, prompt: 'Build it' });
  for (const question of ['Exit plan mode?', 'touch built.txt']) {
    expect((await tool('pane_wait', { paneId })).question).toContain(question);
    await tool('pane_answer', { paneId, choice: 1 });
  }
  expect(await tool('pane_wait', { paneId })).toMatchObject({ status: 'idle' });
  expect(existsSync(join(shop, 'built.txt'))).toBe(true);
});
