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
