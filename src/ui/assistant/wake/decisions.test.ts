import { expect, test } from 'vitest';
import { TICK_MS, WAKE, WakeDecisions } from './decisions.ts';

/** The seconds at which a burst is sent. */
const sendings = (levelAt: (ms: number) => number, answered: (decisions: WakeDecisions, now: number) => void) => {
  const decisions = new WakeDecisions();
  const seconds: number[] = [];
  for (let now = 0; now < 60_000; now += TICK_MS) {
    if (decisions.tick(levelAt(now), now) !== 'send') continue;
    seconds.push(Math.round(now / 1000));
    answered(decisions, now);
  }
  return seconds;
};
const miss = (decisions: WakeDecisions, now: number) => decisions.answered(false, now);

test('talk without the name is sent ever more rarely, and never more than six times a minute', () => {
  expect(sendings(() => 0.1, miss)).toEqual([2, 7, 17, 34]);
  const whileTyping = (decisions: WakeDecisions, now: number) => {
    miss(decisions, now);
    decisions.personActed(now);
  };
  expect(sendings(() => 0.1, whileTyping)).toHaveLength(6);
});

test('neither a hum nor a knock is sent', () => {
  expect(sendings(() => 0.03, miss)).toEqual([]);
  expect(sendings((ms) => (ms % 3000 < 300 ? 0.5 : 0), miss)).toEqual([]);
});

test('the name is known as it is misheard', () => {
  const texts = ['Hey Halvek!', 'alvec', 'Hal Veck', 'half a week', 'the valve clicks'];
  expect(texts.map((text) => WAKE.test(text))).toEqual([true, true, true, false, false]);
});
