import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { awaitsReset, inputLineAt, menuOn, questionOn, waitsForPrompt } from './agentScreen.ts';
import { promptText } from './typist.ts';

/** As the real CLIs drew them. */
const sample = (name: string) =>
  readFileSync(join(import.meta.dirname, `../../../test/peers/fakeCli/samples/screens/${name}.txt`), 'utf8').split(
    '\n',
  );

test.each([
  ['claudeQuestion', /Which colour\?$/, ['Red', 'Blue', 'Type something.', 'Chat about this']],
  ['claudeSubmit', /Review your answers.*Huge$/s, ['Submit answers', 'Cancel']],
  ['claudePermission', /^Bash command\n.*touch x.*proceed\?$/s, ['Yes', 'No']],
  [
    'claudePlan',
    /^Claude has written up a plan.*\nWould you like to proceed\?$/,
    [expect.stringMatching(/^Yes, and/), 'Yes, manually approve edits', 'Tell Claude what to change'],
  ],
  ['claudeServers', /^2 new MCP servers/, ['[✔] docs', '[✔] tickets', 'Enable selected']],
  ['codexModelNotice', /^Meet GPT-6 Sol/, ['Try new model', 'Use existing model']],
  [
    'codexQuestion',
    /^Question 2\/2 \(1 unanswered\)\nWhich fruit\?$/,
    ['Apple The Apple one', 'Pear The Pear one', 'Plum The Plum one', expect.stringMatching(/^None/)],
  ],
  ['geminiQuestion', /^Answer Questions\nWhich colour\?$/, ['Red', 'Blue', 'Enter a custom value']],
  ['geminiTicks', /^Answer.*Which sizes\?.*more choices/s, ['[ ] Small', '[ ] Large', '[ ] All of the above']],
  ['geminiTrust', /^Do you trust/, ['Trust folder (shop)', expect.stringContaining('parent'), "Don't trust"]],
])('the menu of %s', (name, question, choices) => {
  const menu = {
    kind: 'choice',
    question: expect.stringMatching(question),
    choices,
    pointer: 0,
    firstNumber: name === 'claudeServers' ? null : 1,
    isCut: false,
  };
  expect(menuOn(sample(name))).toEqual(menu);
  expect(waitsForPrompt(sample(name))).toBe(false);
});

test.each([
  ['geminiText', { kind: 'text', question: expect.stringMatching(/What name\?$/), choices: [] }],
  [
    'geminiReview',
    {
      kind: 'choice',
      question: expect.stringMatching(/Review your answers:\nSize → Small\nName → Zoe\nSure → Yes$/),
      choices: ['Submit answers', 'Cancel'],
      keys: ['\r', '\x1b'],
    },
  ],
])('the question without a menu of %s', (name, question) => {
  expect(questionOn(sample(name))).toEqual(question);
  expect(waitsForPrompt(sample(name))).toBe(false);
});

const REACHED = ['● Usage limit reached ·', '  continuing automatically', '  at 3pm · esc to cancel'];
test.each([
  ['waits', REACHED, ['  ⚠ Usage limit reached', '    Continuing automatically at'], true],
  ['waits in a pane that is too low to say so below', REACHED, ['  ⚠ Usage limit reached'], true],
  ['no longer waits', [...REACHED, '● Automatic continue', '  cancelled'], [], false],
  ['writes of such words', ['● It says:', '  Continuing automatically at 3pm'], ['  ⏵⏵ auto mode on'], false],
])('at its usage limit, an agent %s', (_, said, below, isWaiting) => {
  const screen = ['❯ Hello', ...said, '─'.repeat(36), '❯', '─'.repeat(36), ...below];
  expect([awaitsReset(screen), waitsForPrompt(screen)]).toEqual([isWaiting, !isWaiting]);
});

test.each(['claude', 'codex', 'gemini'])('%s at rest and at work', (cli) => {
  const screens = [sample(`${cli}Idle`), sample(`${cli}Busy`)];
  expect(screens.map(menuOn)).toEqual([null, null]);
  expect(screens.map(waitsForPrompt)).toEqual([true, false]);
});

test.each([
  ['Trust it?\n\n   No, exit\n ❯ Yes, I trust\n\n Enter to\n confirm', { pointer: 1, firstNumber: null }],
  ['Servers\n    [✔] docs\n  ❯    Enable selected\n Esc to reject', { pointer: 1, firstNumber: null }],
  [
    'Sizes?\n    1. [✔] Small\n           The small one\n    2. [ ] Other\n  ❯    Submit',
    { pointer: 1, firstNumber: null },
  ],
  ['A new kind of question\n  ❯ This\n    That\n  Tab to do as you like', { pointer: 0, firstNumber: null }],
  ['Model\n↑ 3. Fable\n❯ 4. Sonnet\nEsc to cancel', { pointer: 1, firstNumber: 3 }],
  ['Would you like to proceed?\n❯ 1. Yes\n  2. No\n\n  ctrl+g to edit in Vim', { pointer: 0, firstNumber: 1 }],
  ['❯ 1. Yes\n  2. No\nEnter to confirm\n────\n❯', null], // above an input line
  ['────\n❯ 1. Open it\n  2. Close it\n  Press Enter\n────', null], // typed into one
  ['› 1. Open it\n  2. Close it\n\n  ? for shortcuts', null],
])('%j', (screen, menu) => {
  const found = menuOn(screen.split('\n'));
  expect(found && { pointer: found.pointer, firstNumber: found.firstNumber }).toEqual(menu);
});

const RULE = '─'.repeat(20);

test('a long prompt in the input line of Claude is no menu, though its mark is out of sight', () => {
  const screen = [
    '❯ Read the README first,',
    '  then tell me',
    '',
    '  ctrl+g to edit in Vim',
    '─── ↑ 8 more ───',
    '  9. Go',
    RULE,
  ];
  expect(menuOn(screen)).toBeNull();
  expect(inputLineAt(screen, 5)).toMatchObject({ row: 5, text: '9. Go' });
});

/** The cursor stands in the row with "▮". */
test.each([
  [['❯ Hello', '', RULE, '❯ And▮', '  then', RULE, '  ? for shortcuts'], 'And'],
  [['❯ Hello', '', RULE, '❯ And', '', '  then▮', RULE], 'And'],
  [['❯ Hello', '', RULE, '  Showing detailed transcript▮'], undefined],
  [['❯ Hello', '▔'.repeat(20), '  Rewind', '', '  ❯ (current)▮'], undefined],
  [['❯ Hello', RULE, '  Search prompts', '  ❯ 2s ago Hello', '  ⌕ Filter▮'], undefined],
  [['› Hello', '', '• Hi', '', '› Ask Codex▮', '', '  ~/shop'], 'Ask Codex'],
  [['› Hello', '', '! ls', '', '  ~/shop', '  reverse-i-search:▮'], undefined],
  [['▄▄▄▄', ' > Hello', '▀▀▀▀', '▄▄▄▄', ' * Type▮', '▀▀▀▀', ' ~/shop'], 'Type'],
  [['▄▄▄▄', ' > Hello', '▀▀▀▀', '▄▄▄▄', ' (r:) Type▮', '▀▀▀▀'], undefined],
  [['> a quote in a file▮', '~', '~'], undefined],
])('with the cursor there, the input line of %j', (drawn, text) => {
  const screen = drawn.map((row) => row.replace('▮', ''));
  const cursor = drawn.findIndex((row) => row.includes('▮'));
  expect(inputLineAt(screen, cursor)?.text).toBe(text);
});

test('a menu in a low pane says that it is cut', () => {
  const menu = menuOn(['❯ 1. Red', '─────', '  4. Chat about this', ' ↑ 3 more lines', 'Enter to select']);
  expect(menu).toMatchObject({ choices: ['Red'], isCut: true, question: expect.stringContaining('too small') });
});

test.each([
  ['claude', '!touch x', '\\!touch x'],
  ['codex', '\x1b !touch x', '\\ !touch x'],
  ['codex', 'it costs $5', 'it costs $5 '],
  ['gemini', 'see @README', 'see @README '],
  ['claude', 'ends with \\', 'ends with \\ '],
  ['claude', '/clear', '/clear'],
  ['grok', '!see @README', '!see @README'],
] as const)('%s is given %j as %j', (adapter, text, typed) => {
  expect(promptText(adapter, text)).toBe(typed);
});
