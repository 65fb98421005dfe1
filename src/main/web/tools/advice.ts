/** The `next` sentence of the web tools' results: what the model should do now. */
import type { WebSessionDurability } from '@halvek/shared/domain/web/account';
import type { WebLoginRequest } from '@halvek/shared/domain/web/login';
import type { WebCaller } from '../access.ts';

/** By the code of a refusal. */
export type Advice = Readonly<Partial<Record<string, string>>>;

/** The user does not see what a bot says that works for another one. */
export const reachingUser = ({ delegationId }: Pick<WebCaller, 'delegationId'>, advice: string): string =>
  delegationId === null
    ? advice
    : advice.replaceAll('in the conversation', 'through the bot that asked you (with bot_task_ask)');

/** For a refusal that brings no advice of its own, which always knows better. */
export const NEXT_AFTER: Advice = {
  'web/disabled':
    'Web sessions are switched off in this install. Do not retry: tell the user, and answer without that site.',
  'web/grant-required':
    'The user has not allowed you to use this account yet, and nobody has asked them. ASK: call web_login_request for this account, with your reason in their language, then wait with web_login_wait. Confirming that ask is how the user grants you the account — if they are already signed in, it costs them one button and no password. Do not retry the refused call in a loop.',
  'web/grant-denied':
    'The user said no to this account. Do not ask again: tell them what you could not do because of it.',
  'web/account-revoked':
    'That account was removed, session and all. Ask for a login with web_login_request if the user still wants it.',
  'web/session-expired':
    'The saved session is no longer signed in. Ask for a login with web_login_request, giving the reason in your own words.',
  'web/login-pending':
    'You already have a login open for this account. Wait for it with web_login_wait instead of asking again.',
  'web/login-limit':
    'Too many logins are already waiting for the user. Finish or drop one before asking for another, and tell the user what you are waiting on.',
  'web/login-expired':
    'The user did not get to it in time. Ask them in the conversation whether they still want it before requesting again.',
  'web/login-canceled':
    'The user declined. Do not ask again: carry on without that site and say what you could not do.',
  'web/login-settled': 'That request is already answered. Read its final state with web_login_wait, then carry on.',
  'web/confirm-user-only':
    'This one is the user’s to answer, not yours: web_login_confirm only passes on something THEY did, and nothing has happened here yet. Do not call it again. Wait with web_login_wait, and if they have not noticed, say in the conversation what you are waiting for.',
  'web/turn-limit':
    'You have used this turn’s web budget. Stop browsing, tell the user what you have, and continue next turn.',
  'web/account-limit':
    'The user is at the maximum number of saved accounts. Ask them to remove one in Web accounts, or use one that exists.',
  'web/origin-mismatch':
    'The login/probe address must be on the SAME SITE as `site`. Fix it, or leave both out and let the app derive them.',
  'web/invalid-origin':
    'Give a plain http(s) address, e.g. "https://example.com". Do not invent one: if you do not know the site, ask the user.',
  'web/not-found': 'Call web_account_list to see the accounts that actually exist.',
  'web/navigation-failed':
    'The site could not be reached. Tell the user; retry at most once, and never with a different address you guessed.',
  'web/timeout': 'The page did not settle in time. Try once more, then tell the user the site is not responding.',
  'web/busy': 'Another operation is using this account’s browser. Try again in a moment.',
  'web/canceled': 'The user cancelled this turn. Stop here.',
  'web/no-window': 'There is no cockpit window to show a browser in. Tell the user and carry on without it.',
  'web/unavailable': 'Web sessions are not running in this build. Tell the user and carry on without that site.',
  'web/no-session': 'Do not retry.',
};

/** These two come before the general ones. */
export const NEXT_AFTER_ACT: Advice = {
  'web/actions-not-allowed':
    'You may read this account but not act on it. Do not retry: tell the user what you would have done, and that they can turn on "let bots act here" for this account in Web accounts.',
  'web/stale-page':
    'The page moved while you were deciding. Call web_page_elements again, look at the NEW list, and choose again from it — do not reuse the old number.',
  'web/no-such-element':
    'Use only the numbers printed under [elements]. If what you want is not there, read the page again with `query` (words in its name) or `from` (a page position) — the header says what part of the page the list is.',
  'web/password-field':
    'Never. Ask the user to type it themselves in the browser window they can see — you cannot receive a password and there is no field for one anywhere in this app.',
  'web/not-actionable': 'That element does not take that action. Read the list again and pick something that does.',
  'web/no-window':
    'There is no browser open on this account. Call web_page_elements first — it opens the window the user can watch.',
};
export const NEXT_AFTER_UPLOAD: Advice = {
  'image/not-found':
    'Use an imageId from THIS conversation: one generate_image returned, one the person attached (listed with its id in their message), or one a teammate handed back in bot_await. Do not guess ids.',
  'image/unavailable': 'Images are not available in this build. Tell the person and carry on without the picture.',
  'web/not-actionable':
    'Read the page again with web_page_elements and pick the element that ADDS a photo or media (or the file field itself) — not a text box and not the Post button.',
  'web/actions-not-allowed':
    'You may read this account but not act on it, and attaching a file is acting. Do not retry: tell the person, and that they can turn on "let bots act here" for this account in Web accounts.',
  'web/stale-page':
    'The page moved while you were deciding. Call web_page_elements again and choose again from the NEW list.',
};

const SESSION_ONLY_NEXT =
  ' IMPORTANT: this site signed the user in only for now — it gave no lasting credential, so the sign-in will be gone once Evu is closed and there is nothing the app or the user can do about that. You can work in this account for the rest of today. Say so in your answer, in your own words and without alarming them: nothing is broken and neither of you did anything wrong, it is simply how that site works, and if it offered a "keep me signed in" option, using it next time is what makes the session last.';

export const nextAfterRequest = (
  { status, kind }: WebLoginRequest,
  timedOut: boolean,
  durability: WebSessionDurability | undefined,
): string => {
  if (timedOut)
    return 'Nobody has answered yet. Wait again with web_login_wait, or tell the user in the conversation what waits for them, and end your turn: the card stays, and you hear of their answer with your next message.';
  const forToday = durability === 'session-only' ? SESSION_ONLY_NEXT : '';
  switch (status) {
    case 'confirmed':
      return kind === 'approval'
        ? `The user allowed you to use this account. Carry on: read what you need with web_page_read. You are allowed from now on, so do not ask again.${forToday}`
        : `The user is signed in, and allowing that ask also allowed YOU to use this account. Carry on: read what you need with web_page_read.${forToday || ' The session is saved, so do not ask for this login again.'}`;
    case 'canceled':
      return 'The user said no. Do not ask again: tell them what you cannot do without it.';
    case 'expired':
      return 'The request timed out. Ask the user in the conversation whether they still want to do this before requesting another login.';
    case 'browser_open':
      return 'The browser is open and the user is typing into the site’s own form. Wait again with web_login_wait. Never ask them for the password.';
    case 'pending':
      return kind === 'approval'
        ? 'The user is already signed in to this account — they only have to allow YOU to use it, which is one button and no password. Wait again with web_login_wait.'
        : 'The user has been asked. Wait again with web_login_wait.';
  }
};

export const STILL_IN_FIELD =
  'The cursor still stands in that field, and many a page takes over or saves a text only when its field is left: press Tab if nothing else follows there. ';

/** Before all other advice, as the next. */
export const WHILE_ANSWERING =
  'THE SITE HAS NOT ANSWERED YET what the page has sent for your last step, so its outcome is still to come. Do NOT do that step again: look for its outcome with web_page_elements, without a `url`, until it is there. ';

export const WHILE_LOADING =
  'THE PAGE WAS STILL LOADING when the wait for it ended, so it may show more in a moment. Read it again before you say that something is not there, or that the user is signed out. ';
