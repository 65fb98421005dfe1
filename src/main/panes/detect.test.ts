import { describe, expect, test } from 'vitest';
import { detectPrompt, agentBusyIn, looksLikeAgentIdle, looksLikeShellPrompt, stripAnsi } from './detect.ts';

const HINT = '\nEnter to confirm · Esc to cancel';
const menuFrom = (first: number, count: number, gap = '\n') =>
  Array.from({ length: count }, (_, index) => `${first + index}. Option ${first + index}`).join(gap);
const withBox = (text: string) => `\x1b[2J\x1b[38;5;214m${text.replaceAll('\n', '\r\n')}\x1b[0m`;

describe('questions', () => {
  const cursorGate = 'Cursor: Workspace Trust Required — do you trust the contents of this directory?';
  const onlySome = "Trust this workspace, but don't enable all MCP servers";

  test.each<[string, string, object]>([
    [
      'a menu, with the question above it',
      `an old line${'\n'.repeat(9)}Do you want to proceed?\n\n❯ 1. Yes\n  2. No, and tell what to do\n${HINT}`,
      { kind: 'choice', question: 'Do you want to proceed?', choices: ['Yes', 'No, and tell what to do'] },
    ],
    ['the last of two menus', `${menuFrom(1, 3)}\nReally?\n1) Yes\n2) No${HINT}`, { choices: ['Yes', 'No'] }],
    [
      "Cursor's trust",
      `Workspace Trust Required\n[a] Trust this workspace\n[w] ${onlySome}\n[q] Quit\n${menuFrom(1, 2)}${HINT}`,
      { question: cursorGate, choices: ['Trust this workspace', onlySome, 'Quit'], keys: ['a', 'w', 'q'] },
    ],
    ["Cursor's trust, partly shown", `Workspace Trust Required\n[w] ${onlySome}\n[q] Quit`, { keys: ['w', 'q'] }],
    [
      "Grok's trust",
      'Do you trust the contents of this directory?\n y Yes, proceed\n n No, quit',
      { choices: ['Yes, proceed', 'No, quit'], keys: ['y', 'n'] },
    ],
    ["Grok's login", 'Login with grok.com\nQuit', { choices: ['Login', 'Quit'], keys: ['l', 'q'] }],
    [
      'a used-up limit',
      'You’ve hit your usage limit.\n\n  Resets at 5pm\n/upgrade\nmore\n❯',
      { kind: 'text', question: 'You’ve hit your usage limit.\nResets at 5pm\n/upgrade', choices: [], isLimit: true },
    ],
    ["Claude Code's refused login", ' ⎿  Not logged in · Please run /login\n\n❯ Once fixed, resend', { kind: 'text' }],
    ["Codex's", '■ unexpected status 401 Unauthorized: no key, url: https://x\n\n› Ask Codex', { kind: 'text' }],
    [
      "Gemini CLI's",
      `✕ [API Error: {"error":{"code":401,"message":"no\n  key"}}]${'\n│'.repeat(16)}`,
      { kind: 'text', question: expect.stringContaining('401') },
    ],
    ['yes or no', 'Continue? (Y/n) ', { kind: 'confirm', question: 'Continue? (Y/n)', choices: ['yes', 'no'] }],
    ...[
      '[sudo] password for dev:',
      'Password:',
      "dev@host's password: ",
      '[sudo] senha para dev:',
      'Senha de root:',
      '[sudo: authenticate] Password: ',
      '(dev@host) Password: ',
      'Retype new UNIX password: ',
      'Re-enter new password: ',
      'Password (again): ',
      'Vault password: ',
      'Confirm New Vault password: ',
      'Passwort: ',
      '? Password: ',
      '? Password: › ****',
      'Nova senha: ',
      'Redigite a nova senha: ',
      'Senha atual: ',
      'Senha para o usuário dev: ',
      'Digite a senha para a nova role: ',
      '[backup.zip] notes.txt password: ',
      "Enter passphrase for key '/home/dev/.ssh/id_ed25519': ",
      'Bad passphrase, try again for /home/dev/.ssh/id_ed25519: ',
      'Enter new passphrase (empty for no passphrase): ',
      'Enter PIN for ED25519-SK key /home/dev/.ssh/id: ',
      'Enter PEM pass phrase:',
      'Please enter User PIN: ',
      'Enter Password or Pin for "NSS Certificate DB": ',
      'lqqqqqkx Enter passphrasexxx Passphrase: ______________ xxxx<OK><Cancel>     xmqqqqqj**\b_\b',
    ].map((line): [string, string, object] => [line, line, { kind: 'password', question: line.trim(), choices: [] }]),
  ])('%s', (_, screen, prompt) => {
    expect(detectPrompt(withBox(screen))).toMatchObject(prompt);
  });

  test.each([
    ['a list in an answer', menuFrom(1, 5)],
    ['a menu whose beginning has scrolled away', menuFrom(2, 3) + HINT],
    ['a single choice', menuFrom(1, 1) + HINT],
    ['lines too far apart', menuFrom(1, 2, '\n\n\n\n') + HINT],
    ['a choice too long to be one', `1. a\n2. ${'x'.repeat(121)}\n3. c${HINT}`],
    ['a limit that the agent has left behind', `You've hit your usage limit.${'\nnext'.repeat(14)}`],
    ['a question that was answered', 'Continue? (y/n) y\nInstalling'],
    ['a request that is tried again', '• Reconnecting... 2/5\n  └ Unexpected status 401 Unauthorized: no key'],
    ['a login in an answer', '● Without a token, the script says: Please run /login and try again.'],
    ['half a gate', 'Login with grok.com'],
    ['a password in a sentence', 'Enter the password: it is in the vault'],
    ["a password's file", 'Enter the path of the password file: '],
    ["a pin's number", 'Enter the GPIO pin number: '],
    ["a password's place", 'The password for the admin account is set in:'],
    ["a password's hint", 'Enter a hint for your password: '],
    ["gpg's box once it has gone", 'x Passphrase: ______________ xxxx<OK><Cancel>     xmqqqqqj**root@vm:~#'],
    ['a password in an answer', '● The script prints your password:'],
  ])('none: %s', (_, screen) => {
    expect(detectPrompt(withBox(screen))).toBeNull();
  });
});

test('text between two window titles stays, and unfinished titles cost no time', () => {
  expect(stripAnsi('\x1b]0;a\x1b\\Password:\x1b]0;b\x1b\\\x1b(B\x1b[?25l\r\n')).toBe('Password:\n');
  const before = process.threadCpuUsage();
  stripAnsi('\x1b]'.repeat(32 * 1024));
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(100); // 2 s when a title may hold others
});

test.each([
  ['~/project $ ', true],
  ['dev% \x1b[0m', true],
  ['make\r\nbuilding…\r\n', false],
  ['it costs $5', false],
])('a shell at its prompt: %j %s', (raw, isAtPrompt) => {
  expect(looksLikeShellPrompt(`old $ \n${raw}`)).toBe(isAtPrompt);
});

test.each([
  ['codex', 'esc to interrupt\n› Ask Codex to do anything', true],
  ['codex', '\x1b]0;⠋ codex\x07› Ask Codex to do anything', false],
  ['codex', '\x1b]0;⠋ codex\x07\x1b]0;codex\x1b\\›', true],
  ['gemini', 'Thinking (Esc to cancel)', false],
  ['grok', 'Working (esc to interrupt)', false],
  ['grok', `Working (esc to interrupt)${'.'.repeat(400)}`, true],
  ['claude', '> anything', true],
] as const)('%s idle: %j %s', (adapter, raw, isIdle) => {
  expect(looksLikeAgentIdle(adapter, raw)).toBe(isIdle);
});

test('a piece of output shows work', () => {
  expect(['\x1b]0;⠙ x\x07', '\x1b[1mesc\x1b[0m to cancel', 'ls'].map(agentBusyIn)).toEqual([true, true, false]);
});
