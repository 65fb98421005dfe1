import { expect, test } from 'vitest';
import { type CloseQuestion, isCloseConfirmation } from './closeReply.ts';

const wrong = (sentences: string, confirms: boolean, asked?: CloseQuestion) =>
  sentences.split(' | ').filter((text) => isCloseConfirmation(text, asked) !== confirms);

test.each([
  'Encerrar | ENCERRAR!! | encerrar. | Close | sim | Sure! | Yes, please | Absolutely | Sounds good | confirmo',
  'Looks good, close it | Perfect, close it | Yes, you can close it now | Great work! Please close the mission.',
  "Yes — close it | yes, close it. Thanks! | ok, close it | That's all, close it then | No, you can close it | Let's wrap it up | yes, I'm sure",
  'Please go ahead and close this mission 👍🏽 | Everything looks great. You can close it now, thanks a lot!',
  'Pode fechar | Ficou ótimo, pode encerrar | Sim, pode encerrar a missão! | Pode sim, obrigada | sim, tenho certeza',
  'É, pode fechar | Tudo certo, pode finalizar | Beleza, fecha aí, valeu! | Ótimo trabalho, podemos encerrar',
  // What was said before
  "yep, that's what I meant, thanks. we're done here | I already said yes | As I said, close it | Yes, I told you, close it already",
  'já falei, pode fechar | já disse que sim | é isso mesmo, pode | é isso mesmo, pode fechar | sim, foi o que eu disse | Exato. Como eu disse, pode encerrar',
])('these let it close: %s', (sentences) => expect(wrong(sentences, true)).toEqual([]));

test.each([
  // A wish, a condition or another time
  'Looks good, but rename it first | ok, but fix the title first | Perfect, close it once the tests pass | yes, continue',
  "close it later | sure, after the tests | ok, I'll look at it tomorrow | go ahead and fix the title | Yes, and… | yes, and then,",
  'sim, mas… | sim, mas antes corrija o rodapé | pode fechar depois | pode deixar',
  // A refusal or a doubt
  "not yet | close it? not yet | don't close it, looks good | wait, yes | close it 👎 | Yeah, right | yes? | ok? | Can you close it?",
  'sim, já já | não encerrar | fecha não | não pode fechar | Ficou ótimo, mas não feche ainda | sim e não | pode encerrar?',
  "I said not yet | as I said, fix the title first | that's not what I meant | I never said yes | já falei | já disse que não",
  'já falei pra arrumar o rodapé | não foi isso que eu disse | exactly, so keep going | anota aí pra próxima: chega na terça. depois pode fechar',
  // Something else
  'close enough | So close! | close the door | Looks good, close the menu when I click on it | Continue | Continuar',
  'Perfect | Looks good | thanks | please | ok | 👍 |  | "Yes, close it" | > close it | Ana said: close it',
])('these do not: %s', (sentences) => expect(wrong(sentences, false)).toEqual([]));

test('what else was asked decides what a short reply is meant for', () => {
  const close = { text: 'All is delivered. Close the mission?', since: '' };
  const choice = { text: 'Close the mission, or go on with the next page?', since: '' };
  const options = { text: 'Posso encerrar? Opções: Encerrar, Continuar.', since: '' };
  const more = { ...close, since: 'Shall I also update the README?' };
  const again = { ...close, since: 'All cards are done. May I close it? See http://localhost:3000/?page=2.' };
  const goAhead = "we're done here | go ahead | yes, go ahead | Please do | pode | manda ver";
  expect([close, again].flatMap((asked) => wrong(`${goAhead} | yes`, true, asked))).toEqual([]);
  expect([choice, options].flatMap((asked) => wrong(goAhead, false, asked))).toEqual([]);
  expect([choice, options].flatMap((asked) => wrong('yes | sim | close it', true, asked))).toEqual([]);
  expect(wrong(`${goAhead} | yes | sim`, false, more)).toEqual([]);
  expect(wrong('yes, close it | pode fechar', true, more)).toEqual([]);
});

test('a long reply is judged at once', () => {
  const before = process.threadCpuUsage();
  for (const part of ['pode ', 'sim ,.- ', '! ', 'encerrar it ', 'go ahead and '])
    expect(isCloseConfirmation(`sim ${part.repeat(20_000)}x`)).toBe(false);
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(2000);
});
