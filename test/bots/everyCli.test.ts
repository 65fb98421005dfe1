import { expect, test } from 'vitest';
import { PNG } from '../peers/fakeCli/dialects/dialect.ts';
import { startTeam } from './team.ts';

test.each([
  ['claude', 'sonnet', 1, /^\[image\]\n.*shown to you as an image/s],
  ['evu-agent', 'evu-core', 1, /^\[image\]\n/],
  ['codex', 'gpt-6-sol', 2, /attached to this message as an image/],
  ['gemini', 'flash', 2, /cannot show you images/],
  ['grok', 'grok-4.7', 2, /cannot show you images/],
  ['cursor-agent', 'auto', 2, /cannot show you images/],
] as const)('a bot on %s answers twice, in one conversation', async (cli, model, processes, picture) => {
  const { play, hire, ask, events, until, leftovers, stopClean } = await startTeam([cli]);
  const search = { mcp: 'bot_directory_search', args: { query: 'x' } };
  const turns = {
    Ada: [
      [{ say: 'Let me look.' }, search, { usage: [1000, 100] }, { say: 'By train.' }],
      [{ usage: [200, 20] }, { say: 'By bus.' }],
      [{ say: 'I remember.' }],
    ],
  } satisfies Parameters<typeof play>[0];
  play(turns);
  const ada = await hire('Ada', model);
  const upload = { conversationId: ada.conversationId, name: 'map.png', data: PNG.toString('base64') };
  const { attachment } = await ask('bots:attachmentUpload', upload);

  expect(await ada.chat('How to Porto?', [attachment.id])).toMatchObject({
    status: 'complete',
    text: 'Let me look.\n\nBy train.',
    usage: { inputTokens: 1000, outputTokens: 100 },
  });
  expect(events).toContainEqual(expect.objectContaining({ type: 'run.activity', tool: 'bot_directory_search' }));
  expect(ada.prompts()[0]).toMatch(picture);
  expect(ada.processes()[0]!.args!.includes('-i')).toBe(cli === 'codex');

  expect(await ada.chat('- and\0 back?')).toMatchObject({ text: 'By bus.', usage: { inputTokens: 200 } });
  // Gemini CLI begins a new session for each message, and is told what was said before it.
  const before = cli === 'gemini' ? /^\[conversation so far\]\nuser: How to Porto\?.*By train\..*\]\n\n/s : '';
  expect(ada.prompts()[1]!.trim().replace(before, '')).toBe('- and back?');
  expect(ada.processes()).toHaveLength(processes);

  // The vendor has lost the conversation, or its process has died.
  play(turns, { forgetsSessions: true });
  if (processes === 1) {
    process.kill(ada.processes()[0]!.pid!, 'SIGKILL');
    await until(() => leftovers().length === 0);
  }
  expect(await ada.chat('Which was it?')).toMatchObject({ status: 'complete', text: 'I remember.' });
  expect(ada.prompts().at(-1)).toMatch(/you: By bus\.\n\[\/conversation so far\]\n\nWhich was it\?/);
  await stopClean();
});
