import { expect, test } from 'vitest';
import { conversationText, remember, type Said } from './conversation.ts';

const user = (text: string): Said => ({ from: 'user', text });
const maestro = (text: string): Said => ({ from: 'maestro', text });

test('what the maestro says never displaces the words of the user', () => {
  const said = [user('Use tabs'), ...Array.from({ length: 50 }, (_, at) => maestro(`Step ${at}`))].reduce(remember, []);
  expect(said.slice(0, 2)).toEqual([user('Use tabs'), maestro('Step 30')]);
  expect(said.at(-1)).toEqual(maestro('Step 49'));
});

test('a message that follows is not told before, too', () => {
  const said = [user('ok'), maestro('Close it?'), user('No'), user('Add a footer')];
  const next = '[USER MESSAGE DURING MISSION] No\n\n[USER MESSAGE DURING MISSION] Add a footer';
  expect(conversationText(said, next).split('\n').slice(1)).toEqual(['  user: ok', '  you: Close it?']);
  expect(conversationText([user('No')], next)).toBe('');
});

test('a question is told to its end, also when much was said after it', () => {
  const question = `${'x'.repeat(3000)} Keep the table, or drop it?`;
  const told = (said: Said[]) => conversationText(said.reduce(remember, []));
  expect(told([maestro(question), user('the second')])).toContain(`you: ${question}\n  user: the second`);

  const later = Array.from({ length: 19 }, () => maestro('y'.repeat(9000)));
  const text = told([maestro(question), ...later, user('the second')]);
  expect(text).toContain('x Keep the table, or drop it?\n');
  expect(text.length).toBeLessThan(25_000); // some CLIs take it as an argument
});

test('what the user was asked is still told, however much was said since', () => {
  const asked = (text: string): Said => ({ ...maestro(`${'x'.repeat(3000)} ${text}`), asks: true });
  const [first, last] = [asked('Keep the table, or drop it?'), asked('Close it?')];
  const later = Array.from({ length: 50 }, () => maestro('y'.repeat(9000)));
  const text = conversationText([first, user('the second'), last, ...later, user('yes')].reduce(remember, []));
  expect(text).toContain('x Keep the table, or drop it?\n  user: the second\n');
  expect(text).toContain(`you: ${last.text}\n`);
  expect(text.length).toBeLessThan(25_000);
});
