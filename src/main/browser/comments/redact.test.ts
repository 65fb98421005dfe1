import { expect, test } from 'vitest';
import { isCredentialFieldTag, redactHtml, redactSecretsInText, redactUrl, sanitizeElement } from './redact.ts';

const hex = (length: number) => 'a1'.repeat(length / 2) + 'a'.repeat(length % 2);

test.each([
  ['<input name="userPin">', true],
  ['<input name=user_pin>', true],
  ['<input name="userPassword">', true],
  ['<input aria-label="Card number">', true],
  ['<textarea id="otp">', true],
  ['<input name="spinner">', false],
  ['<input type="checkbox" name="password">', false],
  ['<div id="password">', false],
])('%s is for a secret: %j', (tag, secret) => expect(isCredentialFieldTag(tag)).toBe(secret));

test.each([
  ['<input type="password" name="a" value="x">', '<input type="password" name="a" value="[REDACTED]">'],
  ["<input name='card_number' value = 42>", `<input name='card_number' value = "[REDACTED]">`],
  ['<input name="city" value="Porto">', '<input name="city" value="Porto">'],
  [
    '<p data-auth-token="x" class="token" key=1 monkey=1>',
    '<p data-auth-token="[REDACTED]" class="token" key="[REDACTED]" monkey=1>',
  ],
  ['<script>let key = 1</script><b>', '<script>[REDACTED]</script><b>'],
  ['<script>let key = 1', '<script>[REDACTED]'],
  ['<textarea name="otp" title="a > b">123</textarea>', '<textarea name="otp" title="a > b">[REDACTED]</textarea>'],
  ['<textarea name="notes">123</textarea>', '<textarea name="notes">123</textarea>'],
  [`<p>commit ${hex(40)}</p>`, '<p>commit [REDACTED]</p>'],
])('%s is kept as %s', (html, kept) => expect(redactHtml(html)).toBe(kept));

test.each([
  [hex(39), hex(39)],
  [`Bearer ${'x'.repeat(15)}`, `Bearer ${'x'.repeat(15)}`],
  [`Bearer ${'x'.repeat(16)}==`, '[REDACTED]'],
  [`sk_live_${'a'.repeat(16)} and ghp_${'b'.repeat(36)}`, '[REDACTED] and [REDACTED]'],
])('the text %j is kept as %j', (text, kept) => expect(redactSecretsInText(text)).toBe(kept));

test('an address loses its secret parameters, and is otherwise kept as it was', () => {
  expect(redactUrl('https://a.test/?token=1&q=a b')).toBe('https://a.test/?token=%5BREDACTED%5D&q=a+b');
  expect(redactUrl('https://a.test/?q=a b')).toBe('https://a.test/?q=a b');
});

test('whatever a page reports of an element is masked and cut', () => {
  const styles = { color: 'red', '--secret': 'x' };
  const html = `<textarea name="otp">123</textarea>${'x'.repeat(3000)}`;
  const element = sanitizeElement({ selector: 's'.repeat(2000), tag: 'MY-Widget!', text: '123', html, styles });
  expect(element).toMatchObject({ tag: 'my-widget', text: '[REDACTED]', styles: { color: 'red' } });
  expect([element.selector.length, element.html.length, Object.keys(element.styles).length]).toEqual([1000, 2000, 1]);
  expect(element.html).not.toContain('123');
});
