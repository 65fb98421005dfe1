import { expect, test } from 'vitest';
import { restsAtPrompt } from './shellRest.ts';

const own = (byKey: boolean) => ({ isOwn: true, name: 'bash', byKey });
const other = (name: string, byKey: boolean) => ({ isOwn: false, name, byKey });

test.each([
  ['a prompt of any look', 'λ ', own(true), true],
  ['one that ends like an open quote', '~/shop> ', own(true), true],
  ['one below which a server in the background has printed', '\x1b[?2004h~/shop $ Ready\n', own(true), true],
  ['an open quote', '> ', own(true), false],
  ['an open quote of zsh', '\x1b[?2004hfor dquote> ', own(true), false],
  ['"wait", or what runs in "$(…)"', '45% ', own(false), false],
  ['a program that has stopped in its row', '45% ', other('curl', false), false],
  ['the simplest shell', '$ ', other('sh', false), true],
  ['a shell on another machine', 'dev@far:~$ ', other('ssh', true), true],
  ['one with a prompt of any look', '\x1b[?2004hλ ', other('ssh', true), true],
  ['what runs there', '\x1b[?2004hλ make\r\n\x1b[?2004lBuilding ', other('ssh', true), false],
  ['an editor', '\x1b[?1049h\x1b[?2004h~', other('vim', true), false],
  ['a text in it that looks like a prompt', '\x1b[?1049h# Please enter', other('git', true), false],
  ['a prompt in a tmux', '\x1b[?1049h~/shop $ ', other('tmux: client', true), true],
  ['a prompt, where the system tells nothing', '~/shop $ ', null, true],
  ['output, where the system tells nothing', 'Building ', null, false],
])('%s: %j', async (_, output, program, rests) => {
  const terminal = {
    foreground: async () => program,
    keyMode: () => program && { byKey: program.byKey, isHidden: program.byKey },
  };
  expect(await restsAtPrompt(terminal, `old $ \n${output}`, undefined)).toBe(rests);
});

test('a shell whose own prompt looks like an open quote', async () => {
  const terminal = { foreground: async () => null, keyMode: () => null };
  expect(await restsAtPrompt(terminal, '\x1b[?2004h> ', '>')).toBe(true);
});
