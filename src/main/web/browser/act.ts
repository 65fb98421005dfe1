/** One action of a bot, by real input in the window that the person sees. Nothing is ever sent twice, or late. */
import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import type { WebActionKey } from '@halvek/shared/domain/web/page';
import { KEY_PAUSE_MS, TypingLostError, TypingRefusedError } from '../../browser/input.ts';
import { HELD_MS } from '../../../runtime/agentsHand.ts';
import { WebSessionError } from '../../state/core/errors.ts';
import type { Steps } from '../page/contract.ts';
import type { ActionAsk } from '../targets.ts';
import { actionRefusal, typingLost, windowClosed } from './refusals.ts';
import { showsListed, type Visit } from './scan.ts';
import { pressedScript, stepScript } from './scripts.ts';
import { metNavigation, runPatiently, settleAndSample } from './settle.ts';

/** `index` is a position in the page. */
export type WebAction =
  | { action: 'click' | 'submit'; index: number; isDisabled: boolean }
  | {
      action: 'type';
      index: number;
      text: string;
      replace: boolean;
      botId: string;
      joint?: string;
      onlyIfEmpty?: boolean;
    }
  | { action: 'choice'; index: number; option: string; among: Parameters<Steps['choose']>[2] }
  | { action: 'press'; key: WebActionKey }
  | { action: 'scroll'; deltaY: number }
  | { action: 'leave' };

const ENABLED_MS = 1000;

/** What has reached the page, for the answer when the time runs out. */
export interface Progress {
  sent: boolean;
  typed: number;
}

const staleIfLeft = (error: unknown) => {
  throw metNavigation(error) ? actionRefusal('no-list') : error;
};

/** Who acts may be stopped, or forbidden to, at any time. */
export interface ActsBy {
  /** Fires when the turn is stopped. */
  signal: AbortSignal | undefined;
  /** Throws when they may not act any more, or not now. */
  mayAct: () => unknown;
}

/** Only until the act is done: the person is told of it, whatever happens then. */
export const heeding = (visit: Visit, { signal, mayAct }: ActsBy): Visit => ({
  ...visit,
  mayAct,
  signal: signal ? AbortSignal.any([visit.signal, signal]) : visit.signal,
});

/** Asked last before anything is sent to the page. */
const mayGoOn = ({ pane, signal, mayAct }: Visit) => {
  signal.throwIfAborted();
  mayAct?.();
  if (!showsListed(pane)) throw actionRefusal('no-list');
};

export const step = async <Name extends keyof Steps>(visit: Visit, name: Name, ...values: Parameters<Steps[Name]>) => {
  mayGoOn(visit);
  const answer = await visit.run(stepScript(name, ...values)).catch(staleIfLeft);
  if (!answer.ok) throw actionRefusal(answer.reason);
  return answer as Extract<ReturnType<Steps[Name]>, { ok: true }>;
};

/** Called right before a click or key goes out: the page may have held it up until it was too late. */
const leaving = (visit: Visit, progress: Progress) => () => {
  mayGoOn(visit);
  progress.sent = true;
};

/** The element is checked once more when the cursor that the person sees has arrived; with `look`, also when the page knows. */
export const click = async (visit: Visit, index: number, progress: Progress, look?: () => Promise<unknown>) => {
  const { x, y, isChosen } = await step(visit, 'prepare', index);
  const confirm = async () => {
    await step(visit, 'confirm', index, x, y);
    mayGoOn(visit);
    return true;
  };
  /** Many a button says something else below the pointer: "Following" becomes "Unfollow". */
  const lookAgain = async () => {
    await step(visit, 'confirm', index, x, y);
    await look!();
  };
  const isSent = visit.pane.input.click(x, y, confirm, leaving(visit, progress), look && lookAgain);
  if (!(await isSent)) throw windowClosed();
  if (!isChosen) return;
  const cell = await visit.run(stepScript('isClosed', index, x, y)).catch(() => null); // the page has gone
  if (cell?.ok && cell.isClosed) await visit.pane.page().click(x, y, leaving(visit, progress), undefined, 2);
};

/** Many a button is enabled only once the last field has been left, or some time after. */
const awaitEnabled = async (visit: Visit, index: number, until: number) => {
  // After a click or Enter, it is at work, and would do the same once more: pay, for one.
  const lastDone = visit.pane.actions.findLast((action) => /^(click|submit|press Enter|type)/.test(action));
  if (lastDone && !lastDone.startsWith('type')) throw actionRefusal('disabled');
  await step(visit, 'leaveField', null, until);
  const end = Date.now() + ENABLED_MS;
  while ((await step(visit, 'isDisabled', index)).isDisabled) {
    if (Date.now() > end) throw actionRefusal('disabled');
    await visit.pane.page().pause(KEY_PAUSE_MS);
  }
};

const finishText = async (visit: Visit, index: number) => {
  const { maySuggest } = await step(visit, 'maySuggest', index);
  const awaitsAnswer = () => visit.pane.page().awaitsAnswer;
  if (maySuggest) await settleAndSample(visit.run, visit.limits, visit.signal, awaitsAnswer);
  await step(visit, 'finishText', index);
};

const refused = (total: number) => (error: unknown) => {
  if (error instanceof TypingLostError) throw typingLost(error.typed, total);
  throw error instanceof TypingRefusedError ? actionRefusal(error.reason) : error;
};

export const perform = async (visit: Visit, input: WebAction, progress: Progress, vet?: ActionAsk['vet']) => {
  const { pane, signal } = visit;
  /** At what it would press now: a key, what has the focus. */
  const look = async () => {
    if (!vet) return null;
    const [index, choice] = ['index' in input ? input.index : null, 'option' in input ? input.option : null];
    const pressed = await visit.run(pressedScript(index, choice)).catch(staleIfLeft);
    vet(pressed);
    return pressed;
  };
  const until = Date.now() + visit.limits.probeTimeoutMs;
  mayGoOn(visit);
  await pane.page().focus(); // the title bar may have the keyboard
  if ('isDisabled' in input && input.isDisabled) await awaitEnabled(visit, input.index, until);
  switch (input.action) {
    case 'click':
      return click(visit, input.index, progress, look);
    case 'type': {
      const { joint, onlyIfEmpty } = input;
      const isTaught = onlyIfEmpty || joint !== undefined;
      const missing = isTaught ? (await step(visit, 'meetText', input.index, joint ?? null)).missing : '';
      const text = missing + input.text;
      const { multiline, isPicker, endsByKey } = await step(visit, 'focus', input.index, input.replace, until);
      if (!isPicker && !multiline && /[\r\n]/.test(text)) throw actionRefusal('single-line');
      await pane.page().pause(KEY_PAUSE_MS); // many a field moves the cursor a little after it has got the focus
      if (text || input.replace) await step(visit, 'own', input.index, input.botId, input.replace, text);
      if (isPicker) {
        await step(visit, 'setPicker', input.index, text.trim(), until);
        pane.input.noteTyped(text);
        break;
      }
      if (endsByKey && !input.replace) await pane.page().press('TextEnd', () => mayGoOn(visit));
      const onProgress = (typed: number) => (progress.typed = typed);
      const how = { signal, until, manyLines: multiline, replaces: input.replace, isAimed: true, onProgress };
      const isTyped = pane.input.type(text, how);
      if (!(await isTyped.catch(refused(text.length)))) throw windowClosed();
      if (input.replace && !text) await pane.input.press('Backspace').catch(refused(0)); // nothing has replaced the selection
      progress.sent = true;
      // A skill goes on by itself, and leaves the field.
      if (!vet) await finishText(visit, input.index).catch(() => signal.throwIfAborted()); // the page may have moved on
      break;
    }
    case 'choice': {
      const judged = (await look())?.option ?? null;
      await step(visit, 'choose', input.index, input.option, input.among, judged, until);
      pane.input.noteTyped(input.option);
      break;
    }
    case 'submit':
      await step(visit, 'leaveField', input.index, until);
      await pane.page().pause(HELD_MS);
      await look();
      await step(visit, 'submit', input.index, until);
      pane.recordAction('submit');
      break;
    case 'leave':
      await step(visit, 'leaveField', null, until);
      break;
    default:
      await runPatiently(visit.run, '0', signal); // a frozen page would keep the input, and take it when it thaws
      if (input.action === 'press') {
        await look();
        // The list that the bot was shown holds no control of a frame.
        if (await pane.page().askFocusInFrame('() => true')) throw actionRefusal('in-frame');
      }
      mayGoOn(visit);
      if (input.action === 'scroll') {
        progress.sent = true;
        await pane.input.scroll(input.deltaY);
      } else {
        const isSent = pane.input.press(input.key, leaving(visit, progress)).catch(refused(1));
        if (!(await isSent)) throw windowClosed();
      }
  }
  progress.sent = true;
};

export const actTimeout = (input: WebAction, ms: number, { sent, typed }: Progress): WebSessionError => {
  const timeout = (message: string, next?: string) => new WebSessionError(CODES.TIMEOUT, message, next);
  if (input.action !== 'type') {
    const next = `The ${input.action} WAS sent to the page, so do NOT repeat it. Read the page with web_page_elements to see what it did.`;
    return timeout(`the ${input.action} took longer than ${ms}ms`, sent ? next : undefined);
  }
  const total = input.text.length;
  if (sent) {
    return timeout(
      `All ${total} characters were typed, but the page did not settle within ${ms}ms afterwards.`,
      'Do NOT type the text again — it is in the field. Read the page with web_page_elements to check it, then carry on.',
    );
  }
  if (typed > 0) {
    return timeout(
      `Typing did not finish within ${ms}ms and was STOPPED after ${typed} of ${total} characters, so part of your text is probably already in the field.`,
      'Do NOT just type the same text again: it would go in after the part that is already there. Read the page with web_page_elements, then type the WHOLE text again with replace: true — or tell the user the site is too slow.',
    );
  }
  return timeout(
    `The type did not start within ${ms}ms and was cancelled; nothing was typed.`,
    'Read the page again with web_page_elements and try once more; if it happens again, tell the user the site is not responding.',
  );
};
