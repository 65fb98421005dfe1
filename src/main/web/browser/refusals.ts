import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import { WebSessionError } from '../../state/core/errors.ts';
import type { Writer } from '../../../runtime/hands.ts';
import type { TypingRefusedError } from '../../browser/input.ts';
import type { StepRefusal } from '../page/contract.ts';

/** The one refusal after which the page may have changed. */
export class WebClickSentError extends WebSessionError {}

const REFUSALS: Record<
  StepRefusal | 'single-line' | 'in-frame' | TypingRefusedError['reason'],
  [code: string, sentence: string]
> = {
  'no-list': [CODES.STALE_PAGE, 'The page has moved on since you read it. Read it again before acting.'],
  'no-element': [CODES.NO_SUCH_ELEMENT, 'There is no element with that number in the list you were given.'],
  detached: [CODES.STALE_PAGE, 'That element is no longer on the page. Read the page again.'],
  disabled: [CODES.NOT_ACTIONABLE, 'That element is disabled right now.'],
  invisible: [CODES.NOT_ACTIONABLE, 'That element is not visible on the page.'],
  obscured: [
    CODES.NOT_ACTIONABLE,
    'Something else on the page is covering that element, so a click there would not reach it. Read the page again.',
  ],
  moved: [
    CODES.NOT_ACTIONABLE,
    'The page moved something under that element while Evu was reaching for it, so the click was not sent. Read the page again.',
  ],
  'not-text': [CODES.NOT_ACTIONABLE, 'That element is not something you can type into.'],
  'not-picked': [
    CODES.NOT_ACTIONABLE,
    'That field takes one value as a whole, so NOTHING was typed. It is written as YYYY-MM-DD for a date, 14:30 for a time, YYYY-MM-DDT14:30 for both, YYYY-MM for a month, YYYY-W07 for a week, #ff8800 for a colour, or as a number within the limits of a slider.',
  ],
  list: [
    CODES.NOT_ACTIONABLE,
    'That is a list, so it was NOT clicked. Choose from it by `type`, with the text of one of its options.',
  ],
  'own-list': [
    CODES.NOT_ACTIONABLE,
    'That is a list of the page’s own making, so NOTHING was chosen. Click it, and then the option in the list that it opens.',
  ],
  'no-option': [
    CODES.NOT_ACTIONABLE,
    'That list has no option of exactly this name, or several, so NOTHING was chosen. Its options stand behind it in the list of controls.',
  ],
  'takes-several': [
    CODES.NOT_ACTIONABLE,
    'That list takes several options, and the skill knows only one of those that the user has shown it, so NOTHING was chosen.',
  ],
  password: [
    CODES.PASSWORD_FIELD,
    'That is a password field. Evu never types a credential — ask the user to type it themselves.',
  ],
  'holds-text': [CODES.NOT_EMPTY, 'That field holds a text already, so NOTHING was typed: it would have been erased.'],
  'not-focusable': [CODES.NOT_ACTIONABLE, 'That element would not take the keyboard.'],
  'no-form': [CODES.NOT_ACTIONABLE, 'That element is not part of a form that can be submitted.'],
  'no-picker': [
    CODES.NOT_ACTIONABLE,
    'That element does not open a file picker, so it was NOT clicked and nothing was attached. Pick the button that adds a photo or media (or the file field itself), after reading the page again.',
  ],
  submits: [
    CODES.NOT_ACTIONABLE,
    'That element would submit (or reset) the form it belongs to — which can publish what is in it — so it was NOT clicked and nothing was attached. Pick the button that only adds a photo or media, or the file field itself, after reading the page again.',
  ],
  'single-line': [
    CODES.NOT_ACTIONABLE,
    'That field holds a single line and your text has line breaks in it, so NOTHING was typed: a line break there would press Enter, which can send the form. Type it again without line breaks, or into a multi-line box (a text area or an editor).',
  ],
  'in-frame': [
    CODES.NOT_ACTIONABLE,
    'The focus is in a frame, of which you see no controls, so the key was NOT pressed. Click what the key is for first, or leave it to the user.',
  ],
  'focus-moved': [
    CODES.NOT_ACTIONABLE,
    'The page moved the focus to another field, so NOTHING was typed. Read the page again; if it happens once more, tell the user.',
  ],
  'person-types': [
    CODES.NOT_ACTIONABLE,
    'The user has moved the focus, or has text in that field that is not sent, so the key was NOT pressed. Read the page again, and click what the key is for, or leave it to the user.',
  ],
  'persons-text': [
    CODES.NOT_EMPTY,
    'That field holds text that the user has typed and not sent, so it was NOT replaced. Ask them to clear the field; to a text, not to a date, you can add by typing without `replace`.',
  ],
  'not-taken': [
    CODES.NOT_ACTIONABLE,
    'The text was handed to the page, which shows nothing of it in that field. Read the page again before you try once more.',
  ],
  refused: [CODES.NOT_ACTIONABLE, 'The page refused that action.'],
};

/** Nothing has reached the page. */
export const actionRefusal = (reason: keyof typeof REFUSALS) => new WebSessionError(...REFUSALS[reason]);

/** Other refusals of the same code come after a click that was sent. */
export const isObscured = (error: unknown): boolean =>
  error instanceof WebSessionError && error.message === REFUSALS.obscured[1];

export const fileWanted = (action: string) =>
  new WebSessionError(
    CODES.NOT_ACTIONABLE,
    `The ${action} WAS sent, and the page asked for a file. No dialog was opened and nothing was attached.`,
    'To attach a picture of this conversation, name that element in web_upload_image.',
  );

/** Without an action: a click of before has brought it only now, and nothing else was done. */
export const downloadWanted = (action?: string) =>
  new WebSessionError(
    CODES.NOT_ACTIONABLE,
    action
      ? `The ${action} WAS sent, and the page answered with a file to download. A bot can download nothing, so NOTHING was saved.`
      : 'An earlier step in this window was answered with a file to download. A bot can download nothing, so NOTHING was saved. What you ask for now was NOT done yet.',
    'Do NOT repeat the download. Tell the user that a file waits there, and that it is saved when they press the same button themselves in the window.',
  );

/** Without the page's words: what a refusal says counts as the app's own. */
export const confirmationWanted = (action: string) =>
  new WebSessionError(
    CODES.NOT_ACTIONABLE,
    `The ${action} WAS sent, and the page asked in a dialog of its own whether to go on. A bot cannot answer that, so it was CANCELLED: what the ${action} should do has most likely NOT happened.`,
    'Do NOT repeat it. Tell the user that the page wants a confirmation there, and let them do this step in the window.',
  );

/** Such as by a connection that broke, as on a train. The site may have done it all the same. */
export const answerLost = (action: string, why = 'the page that it led to did not load') =>
  new WebSessionError(
    CODES.NAVIGATION_FAILED,
    `The ${action} WAS sent, but ${why}. Nobody knows yet whether the site has done what it was for.`,
    'Do NOT repeat it: it could order, pay or send a second time. Open the site again with a `url` in web_page_elements, and look there whether it was done. If you cannot tell, ask the user.',
  );

/** Without naming the other site: it would only be the next address to try. */
export const ledAway = (site: string) =>
  new WebSessionError(
    CODES.ORIGIN_MISMATCH,
    'That address leads on to another site, which was NOT opened: you may use this account on its own site only.',
    `If you have chosen the address for a page of the site itself, the session may be over. Open ${site} first, without a path: many sites renew it there. If that asks to sign in, ask for a login with web_login_request, giving this accountId. If the other site is what you want, that is up to the user: tell them.`,
  );

/** The page has stayed as it was. */
export const unsavedText = (writer: Writer) =>
  writer === 'person'
    ? new WebSessionError(
        CODES.UNSAVED_TEXT,
        'This account’s window holds text that the user has not saved, and it would have been lost. So the page was NOT left.',
        'Tell the user what is in the way, and let them save it or leave the page themselves. Until then you can read other pages with web_page_read, which does not touch that window.',
      )
    : new WebSessionError(
        CODES.UNSAVED_TEXT,
        'The page holds text that you have typed and that is not saved. It would have been lost, so the page was NOT left.',
        'Save it first, with the page’s own button. If you want to give it up, or if it was that very button that you pressed, do the same again with leaveUnsaved: true.',
      );

/** Nothing has reached the page. */
export class PersonTypesError extends WebSessionError {
  constructor() {
    super(
      CODES.BUSY,
      'The user is typing in this account’s window, or answers what its page asks, so NOTHING was done there.',
      'Wait for them: tell them in the conversation what you are about to do, or try again later. Reading pages with web_page_read does not disturb them.',
    );
  }
}

/** Nothing has reached the page. */
export const personSignsIn = () =>
  new WebSessionError(
    CODES.BUSY,
    'The user has opened this account’s window to sign in and has not said yet that they are in, so NOTHING was done there: it could cost them the sign-in.',
    'Wait for them. If you have asked for that login, use web_login_wait, or web_login_confirm once they say in the conversation that they are in. Else tell them in the conversation that you go on when they have pressed "I\'m logged in" in Web accounts, or have closed that window.',
  );

/** `typed` is undefined when the page has gone with the field. */
export const typingLost = (typed: number | undefined, total: number) =>
  new WebSessionError(
    CODES.NOT_ACTIONABLE,
    typed === undefined
      ? `The page went elsewhere while you were typing, so the end of your ${total} characters may be missing.`
      : `The page or the user moved the focus out of that field, so typing STOPPED after ${typed} of ${total} characters. Nothing was typed elsewhere.`,
    'Read the page with web_page_elements. If it wants the rest in the next field, type only the rest there; else type the WHOLE text again with replace: true.',
  );

export const accountRevoked = () => new WebSessionError(CODES.ACCOUNT_REVOKED, 'That account was removed.');

export const windowClosed = () =>
  new WebSessionError(
    CODES.NO_WINDOW,
    'This account’s browser window was closed, so this did not finish. What was typed there is gone.',
  );
