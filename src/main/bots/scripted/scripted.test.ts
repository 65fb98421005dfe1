import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { z } from 'zod';
import { ImageStore } from '../../cli/images/store.ts';
import { testState } from '../../state/testing.ts';
import { createBotService } from '../create.ts';

const play = async (script: object) => {
  const folder = mkdtempSync(join(tmpdir(), 'script-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  const env = { EVU_BOTS_RUNTIME: 'fake', EVU_BOTS_SCRIPT: join(folder, 'script.json') };
  writeFileSync(env.EVU_BOTS_SCRIPT, JSON.stringify(script));
  const { state } = testState();
  /** Its tools answer with what they were given. */
  const tool = (name: string) => ({
    bot: true,
    server: `evu-${name}`,
    input: z.unknown(),
    handler: (args: unknown) => args,
  });
  const bridge = () => ({ tool }) as never;
  const service = await createBotService({ state, bridge, env, files: new ImageStore(folder), seams: {} });
  state.bots.createBot({ name: 'Bob' });
  const ada = state.bots.createBot({ name: 'Ada', delegation: { canDelegate: true, otherPeers: 'always' } });
  const conversationId = state.bots.createBotConversation(ada.id).id;
  return async (text = 'Hello') => {
    const { errorMessage } = await service.runEnding(service.send({ conversationId, text }).runId);
    return { ...state.bots.listBotMessages({ conversationId, limit: 1 }).messages[0]!, errorMessage };
  };
};
const says = (text: string) => ({ kind: 'delta', text });

test('turns are played once each, unless they repeat, and a peer answers through the real router', async () => {
  const delegate = { kind: 'delegate', toBotId: 'bob', objective: 'Find it' };
  const chat = await play({
    bots: {
      ADA: [
        { when: '^again', repeat: true, steps: [says('Again')] },
        { steps: [says('I ask.'), delegate, says('So.'), { kind: 'usage', credits: 12.4 }] },
      ],
      Bob: [{ steps: [{ kind: 'complete', summary: 'Found.' }] }],
    },
    fallback: { text: 'Nothing left' },
  });
  expect(await chat()).toMatchObject({ text: 'I ask.\n\nFound.\n\nSo.', usage: { costLabel: '≈ 12 credits' } });
  const later = [await chat('Again?'), await chat('Again!'), await chat()];
  expect(later.map(({ text }) => text)).toEqual(['Again', 'Again', 'Nothing left']);
});

const web = (args: object, save?: string) => ({ kind: 'web', tool: 'web', args, save });

test.each([
  [[web({ id: 7 }, 'login'), web({ ok: false, code: 'web/{{ login.id }}' })], '[web: web/7]'],
  [
    [web({ ok: false, code: 'web/denied' }, 'login'), web({ a: ['{{login.id}}'] })],
    /args\.a\[0\].*was REFUSED \(web\/denied\)/,
  ],
  [[web({ id: '{{login.id}}' })], 'No web step has run yet for Ada'],
  [[web({ id: '$login.id' })], 'looks like an unresolved placeholder'],
  [[{ kind: 'desktop', tool: 'web' }], '"web" is not an evu-desktop tool.'],
  [[{ kind: 'complete', summary: 'x' }], 'outside a delegation'],
  [[{ kind: 'exit', code: 3 }], 'exited unexpectedly (code 3)'],
  [[{ kind: 'dance' }], 'The bot went silent: no activity for 100 ms.'],
])('%j ends with %s', async (steps, said) => {
  const chat = await play({ bots: { Ada: [{ steps }] } });
  if (steps[0]!.kind === 'dance') vi.stubEnv('EVU_BOTS_INACTIVITY_MS', '100');
  const { text, errorMessage } = await chat();
  expect(errorMessage ?? text).toMatch(said);
});

test('a file that is no script starts no bots', async () => {
  await expect(play({ bots: [] })).rejects.toThrow('is not a bot script');
});
