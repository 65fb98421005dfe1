import type { z } from 'zod';
import type { WebElement } from './page.ts';

/**
 * A word of a box meant for a secret, in English or Portuguese, in a text that `webPlainText` folded. The page scan
 * compiles the same pattern text inside the page.
 */
export const WEB_CREDENTIAL_WORD = new RegExp(
  [
    /pass(?:words?|wd|codes?|phrases?)/,
    /(?:^|[^a-z])(?:pass|pwd)(?:$|[^a-z])/,
    /senhas?/,
    /palavras?[- ]passe/,
    /segredos?/,
    /secrets?/,
    /tokens?/,
    /credenc\w*/,
    /credential\w*/,
    /api[-_ ]?key/,
    /access[-_ ]?key/,
    /private[-_ ]?key/,
    /(?:wi[-_ ]?fi|wlan|wpa\d?|wep|network|security|shared|encryption|recovery)[-_ ]?key/,
    /chave[-_ ]?(?:d[aeo][-_ ])?(?:wi[-_ ]?fi|rede|seguranca|api|recuperacao|criptografia|privada)/,
    /(?:^|[^a-z])psk(?:$|[^a-z])/,
    /(?:^|[^a-z])(?:otp|totp|hotp|pin|cvv|cvc|csc|ssn|cpf|2fa|mfa)(?:$|[^a-z])/,
    /one[-_ ]?time/,
    /verification[-_ ]?code/,
    /security[-_ ]?code/,
    /(?:sms|authenticat(?:ion|or)|log[-_ ]?in|sign[-_ ]?in|(?:^|\D)[4-8][-_ ]?digit)[-_ ]?code/,
    /codigo[-_ ]?(?:(?:de|por|do)[-_ ])?(?:verificacao|seguranca|acesso|autenticacao|login|sms|[4-8] digitos)/,
    /(?:^|[^a-z])digito?[-_ ]?[1-8](?:$|\D)/, // a cell of such a code
    /card[-_ ]?(?:number|num|no)(?:$|[^a-z])/,
    /numero[-_ ]?(?:do[-_ ])?cartao/,
    /cc[-_ ]?(?:number|num|csc|cvc|cvv|exp)/,
    /social[-_ ]?security/,
    // What a site asks for when a password is lost.
    /security[-_ ]?(?:question|answer)/,
    /(?:pergunta|resposta)[-_ ]?de[-_ ]?seguranca/,
    /mother\W?s?[-_ ]?maiden|solteira[-_ ]?da[-_ ]?(?:sua[-_ ]?)?mae/,
  ]
    .map((piece) => piece.source)
    .join('|'),
  'i',
);

/** An autocomplete attribute that names a secret. */
export const WEB_CREDENTIAL_AUTOCOMPLETE = /(?:^|\s)(?:\S*password\S*|one-time-code|cc-\S+)(?:\s|$)/i;

/** A text without accents and capitals, with the words of a camel-case name apart. */
export const webPlainText = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[a-z0-9](?=[A-Z])/g, '$& ')
    .toLowerCase();

export const isWebCredentialText = (value: unknown): boolean =>
  typeof value === 'string' && WEB_CREDENTIAL_WORD.test(webPlainText(value));

/**
 * Whether a control is a box for a secret. Only boxes that take typing are judged by their name, so that a page can't
 * mark its other controls.
 */
export const isWebCredentialField = (
  element: Pick<z.input<typeof WebElement>, 'role' | 'name' | 'inputType' | 'credential'>,
): boolean =>
  element.inputType === 'password' ||
  element.credential === true ||
  (element.role === 'textbox' && isWebCredentialText(element.name));
