/** The page's processor time while a bot's answer streams in: 20 characters every 10 ms. */
import { setTimeout as wait } from 'node:timers/promises';
import { defaultBotGuards } from '@halvek/shared/domain/bot/guards';
import { defaultSnapshot } from '../../src/main/state/settings/defaults.ts';
import { aMessage, sampleBots } from '../../src/ui/fakeBridge/sampleBots.ts';
import type { App } from '../support/window.ts';
import { openBare } from './bareBrowser.ts';
import type { Comparison } from './compare.ts';
import { serveUiAlone } from './uiAlone.ts';

const SECTION =
  '## Flights\n\nTwo of them **fit**, and the earlier one leaves time for the meeting at ten.\n\n- 07:10, `$148`\n- 09:35, `$121`\n\n' +
  '| Flight | Price |\n|---|---|\n| 07:10 | $148 |\n\n```sh\nbook --flight 0710\n```\n\n';
const answerOf = (length: number) => `${SECTION.repeat(length / SECTION.length + 1).slice(0, length - 5)}\n\nEnd`;

const processorMs = async (page: App, work: () => Promise<unknown>): Promise<number> => {
  await page.send('Performance.enable');
  const read = async () => {
    const { metrics } = await page.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'ProcessTime')!.value;
  };
  const before = await read();
  await work();
  return (await read()) - before;
};

/** `length` characters into a chat with `count` messages; `plain` puts them into a bare element every 50 ms instead. */
const stream = async (count: number, length: number, plain = false): Promise<number> => {
  const messages = Array.from({ length: count }, (_, at) =>
    aMessage(`m${at}`, {
      role: at % 2 ? 'bot' : 'user',
      runId: `m${at - (at % 2)}`,
      text: 'A **short** one.',
      createdAt: at,
    }),
  );
  const snapshot = defaultSnapshot();
  const onboardingTour = {
    ...snapshot.settings.onboardingTour,
    introSeen: true,
    missionsIntroSeen: true,
    checklistDismissed: true,
    status: 'skipped',
  };
  const settings = { ...snapshot.settings, locale: 'en', telemetryConsent: 'denied', onboardingTour };
  const { address, push } = await serveUiAlone({
    'app:snapshot': { ...snapshot, ...sampleBots, botDelegations: [], onboarded: true, settings },
    'bots:list': { bots: sampleBots.bots, guards: defaultBotGuards() },
    'bots:messages': { messages, hasMore: false },
  });
  const page = await openBare(address);
  try {
    await page.resize(1440, 900);
    await page.click('Bots');
    await page.click('Chat with Atlas');
    await page.sees('A short one.');
    const text = answerOf(length);
    if (plain) {
      return await processorMs(page, () =>
        page.evaluate(`(async (text) => {
          const box = document.querySelector('.thread-column').appendChild(document.createElement('p'));
          box.style.whiteSpace = 'pre-wrap';
          for (let end = 100; end <= text.length; end += 100) {
            box.textContent = text.slice(0, end);
            await new Promise((beat) => setTimeout(beat, 50));
          }
        })(${JSON.stringify(text)})`),
      );
    }
    const run = { conversationId: 'with-atlas', botId: 'atlas', runId: 'run', messageId: 'answer', at: Date.now() };
    const message = aMessage('answer', { ...run, text: '', status: 'streaming', createdAt: run.at });
    return await processorMs(page, async () => {
      push('bots:event', { ...run, type: 'run.started' });
      push('bots:event', { ...run, type: 'message.appended', message });
      for (let at = 0; at < text.length; at += 20) {
        push('bots:event', { ...run, type: 'message.delta', text: text.slice(at, at + 20) });
        await wait(10);
      }
      await page.waitFor(`[...document.querySelectorAll('.bot-text')].at(-1).textContent.trim().endsWith('End')`);
    });
  } finally {
    await page.discard();
  }
};

export const botStream = async (): Promise<Record<string, Comparison>> => {
  const ours = await stream(2000, 20_000);
  return {
    plain: { ours, bare: await stream(2000, 20_000, true) },
    thread: { ours, bare: await stream(20, 20_000) },
    length: { ours: await stream(20, 100_000), bare: await stream(20, 10_000) },
  };
};
