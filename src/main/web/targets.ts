/** What a bot may aim at. Each refusal has its own words: a model that hears only of a failure tries again. */
import { isWebCredentialField } from '@halvek/shared/domain/web/credentialText';
import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import {
  MAX_WEB_SCROLL,
  MAX_WEB_TYPE_TEXT,
  WebActionKey,
  type WebActionKind,
  type WebElement,
} from '@halvek/shared/domain/web/page';
import { WebSessionError } from '../state/core/errors.ts';
import type { WebAction } from './browser/act.ts';
import { fold, kindOf } from './elementWindows.ts';
import type { Pressed } from './page/contract.ts';

export interface ActionAsk {
  action: WebActionKind;
  /** A number of the bot's list. */
  index?: number | undefined;
  text?: string | undefined;
  replace?: boolean | undefined;
  /** For taught skills: what has to stand between the text that the field holds and the new one. */
  joint?: string | undefined;
  /** For taught skills: types nothing into a field that holds a text, and chooses nothing where several can be chosen. */
  onlyIfEmpty?: boolean | undefined;
  key?: string | undefined;
  deltaY?: number | undefined;
  /** Gives up what the bot itself has typed, if the page is left. */
  leaveUnsaved?: boolean | undefined;
  /** For taught skills: looks at what is pressed right before it is, and throws if that must not be. */
  vet?: ((pressed: Pressed) => void) | undefined;
}

/** With the nouns: a control named "Publicação com foto" posts when it is clicked. */
const WEB_UPLOAD_PUBLISH_WORDS = `publish post share submit tweet repost reply comment schedule publication publications
  publicar publique postar poste compartilhar compartilhe repostar responder comentar agendar publicacao publicacoes
  postagem postagens`.split(/\s+/);

const notActionable = (message: string) => new WebSessionError(CODES.NOT_ACTIONABLE, message);

/** `shown` are the controls of the bot's list, each with its position in the page as `index`. */
const targetOf = (shown: WebElement[], index: number | undefined, mayBeDisabled = false): WebElement => {
  const target = shown[index ?? -1];
  if (!target)
    throw new WebSessionError(
      CODES.NO_SUCH_ELEMENT,
      `There is no element ${index ?? 'without a number'} on this page. The list you were given has ${shown.length}.`,
    );
  if (target.disabled && !mayBeDisabled) throw notActionable(`Element ${index} is disabled right now.`);
  return target;
};

export const resolveAction = (
  shown: WebElement[],
  ask: ActionAsk,
  botId: string,
): { action: WebAction; target?: WebElement } => {
  const { action, index, text = '', replace = false, joint, onlyIfEmpty } = ask;
  if (action === 'scroll') {
    const deltaY = Number.isFinite(ask.deltaY) ? Math.round(ask.deltaY!) : 0;
    return { action: { action, deltaY: Math.max(-MAX_WEB_SCROLL, Math.min(MAX_WEB_SCROLL, deltaY)) } };
  }
  if (action === 'press') {
    const { data: key } = WebActionKey.safeParse(ask.key ?? 'Enter');
    if (!key) throw notActionable(`You can press Enter, Tab, Escape or Backspace — not "${ask.key}".`);
    return { action: { action, key } };
  }
  const target = targetOf(shown, index, action !== 'type');
  if (action !== 'type') return { action: { action, index: target.index, isDisabled: target.disabled }, target };
  if (isWebCredentialField(target)) {
    throw new WebSessionError(
      CODES.PASSWORD_FIELD,
      'That field asks for a secret — a password, a code or a card number. Evu never types a credential — ask the user to type it themselves, in the browser they can see.',
    );
  }
  if (target.role === 'select') {
    if (ask.text === undefined) throw notActionable(`Element ${index} is a list: give \`text\`, one of its options.`);
    const among = onlyIfEmpty ? 'refuse' : replace ? 'replace' : 'add';
    return { action: { action: 'choice', index: target.index, option: text, among }, target };
  }
  if (target.role !== 'textbox')
    throw notActionable(`Element ${index} is a ${kindOf(target)}, not something you can type into.`);
  if (text.length > MAX_WEB_TYPE_TEXT)
    throw notActionable(`That is more than ${MAX_WEB_TYPE_TEXT} characters for one field.`);
  const taught = { ...(joint !== undefined && { joint }), ...(onlyIfEmpty && { onlyIfEmpty }) };
  return { action: { action, index: target.index, text, replace, botId, ...taught }, target };
};

const uploadTargetTerm = async (name: string): Promise<string | undefined> => {
  const { matchesDestructiveTerm } = await import('../actionSafety/terms.ts');
  const seen = name.replace(/[\p{Cf}\p{Default_Ignorable_Code_Point}]/gu, '');
  return (
    matchesDestructiveTerm(seen) ??
    fold(seen)
      .split(/[^a-z0-9]+/)
      .find((word) => WEB_UPLOAD_PUBLISH_WORDS.includes(word))
  );
};

export const resolveUploadTarget = async (shown: WebElement[], index: number): Promise<WebElement> => {
  const target = targetOf(shown, index);
  if (target.role === 'textbox' || isWebCredentialField(target)) {
    throw notActionable(
      `Element ${index} is a text field, not something that adds a file. Pick the button that adds a photo or media, or the file field itself.`,
    );
  }
  const term = await uploadTargetTerm(target.name);
  if (!term) return target;
  throw notActionable(
    `Element ${index} is named like something that publishes or changes the account ("${term}"), so it was NOT clicked and nothing was attached. Pick the button that only adds a photo or media, or the file field itself.`,
  );
};
