import type { HalvekCommand } from '@halvek/shared/ipc/halvek';
import { expect, test } from 'vitest';
import { answerTo, refuses } from './answer.ts';

const deletion: HalvekCommand = { type: 'missionDelete', missionId: 'm' };
const abort: HalvekCommand = { type: 'missionAbort', missionId: 'm' };
const pause: HalvekCommand = { type: 'missionPause', missionId: 'm' };
const answer = (words: string, commands: HalvekCommand[] = [deletion], before = '') =>
  answerTo(words, { commands, names: ['Login page'], before });

test.each([
  [
    'yes',
    'Yes. | Confirm, please | yes, delete it | Yes, delete the mission “Login page” now | go ahead | OK, confirm',
  ],
  ['yes', 'Sounds good | yes, please do | Great, go ahead | You can delete it | sim, tenho certeza | Manda ver!'],
  ['yes', 'sim | Pode! | pode apagar | Sim, apaga a missão Login page, por favor | confirmo, obrigada'],
  ['no', 'No | yes, no wait | Yes, wait | Do it later | don’t delete it | cancel'],
  ['no', 'não | sim, quer dizer, não | pode cancelar | agora não | depois'],
  // It destroys something.
  ['unclear', 'ok | Yeah | claro | delete it | please | Great! | yes? | Yes, and… | “Yes, delete it”'],
  // Another wish.
  [
    null,
    'Yes, delete the newsletter one | Confirm that the tests pass | Yes, open the settings | Yes, delete Login | Yes, show the mission | Yes, it works',
  ],
  [
    null,
    'sim, a outra | pode abrir o quadro no projeto | Simão chegou | yes, 删除别的 | Yes, the second | No, the other one | ...',
  ],
])('%s: %s', (outcome, sentences) => {
  for (const words of sentences.split(' | ')) expect([words, answer(words)]).toEqual([words, outcome]);
});

test('how much is needed depends on what is asked, and on what was asked before', () => {
  expect([answer('ok', [pause]), answer('tá bom', [pause])]).toEqual(['yes', 'yes']);
  expect(answer('yeah, sure', [pause, deletion])).toBe('unclear');
  expect(answer('yes, delete it', [pause, deletion])).toBeNull(); // and the other?
  expect(answer('Please do it', [pause, deletion])).toBe('yes');
  expect(answer('yes, cancel it', [abort])).toBe('yes');
  expect(answer('Stop!', [abort])).toBeNull();
  expect(answer('yes please', [deletion], 'Shall I open the board?')).toBeNull();
  expect(answer('yes, confirm', [deletion], 'Shall I open the board?')).toBe('yes');
});

test('a no with an order is more than a no', () => {
  const mere = ['No, I still need it', 'Não apaga ainda', 'No, stop', 'Não, ainda preciso dela'];
  const more = ['No, delete Checkout', 'Não, apaga a do checkout', 'No. Just pause it', 'Não, a outra'];
  expect([...mere, ...more].filter(refuses)).toEqual(mere);
});
