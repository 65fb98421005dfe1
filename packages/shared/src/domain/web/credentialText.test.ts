import { expect, test } from 'vitest';
import { isWebCredentialField, isWebCredentialText, WEB_CREDENTIAL_AUTOCOMPLETE } from './credentialText.ts';

test.each([
  ['PIN', true],
  ['userPin', true],
  ['newPassword', true],
  ['card_number', true],
  ['API key', true],
  ['Código de verificação', true],
  ['Palavra-passe', true],
  ['2fa', true],
  ['SMS code', true],
  ['Enter the 6-digit code', true],
  ['Código de 6 dígitos', true],
  ['Digit 1 of 6', true],
  ['16-digit code of the voucher', false],
  ['Check digit', false],
  ['Booking code', false],
  ['Wi-Fi key', true],
  ['Chave da rede', true],
  ["Mother's maiden name", true],
  ['securityAnswer1', true],
  ['Chave Pix', false],
  ['Chave de acesso da NF-e', false],
  ['Key', false],
  ['Maiden name', false],
  ['spinner', false],
  ['compass', false],
  ['passenger', false],
  ['card note', false],
  ['Search', false],
  ['', false],
  [42, false],
])('%j names a secret: %s', (value, secret) => expect(isWebCredentialText(value)).toBe(secret));

test.each([
  ['username current-password', true],
  ['section-a ONE-TIME-CODE', true],
  ['billing cc-number', true],
  ['cc-', false],
  ['one-time-codes', false],
  ['not-one-time-code', false],
])('autocomplete "%s" names a secret: %s', (value, secret) =>
  expect(WEB_CREDENTIAL_AUTOCOMPLETE.test(value)).toBe(secret),
);

test.each([
  [{ role: 'textbox', name: 'Password' }, true],
  [{ role: 'button', name: 'Password' }, false],
  [{ role: 'other', inputType: 'password' }, true],
  [{ role: 'textbox', name: 'Note', credential: true }, true],
  [{ role: 'textbox', name: 'Note' }, false],
] as const)('%j is a box for a secret: %s', (element, secret) => expect(isWebCredentialField(element)).toBe(secret));
