import { expect, test } from 'vitest';
import { CONFUSABLE_TO_LATIN } from './confusables.ts';
import { type LinkFacts, vetActivation, vetLabel, vetRedirectHop } from './links.ts';
import { matchesDestructiveLabel } from './terms.ts';
import { urlWithoutQuery } from './urlWithoutQuery.ts';

test('lookalikes are spelled as Latin letters', () => {
  const spelled = Array.from(
    'µμτᴀаΙⅣ⑽ｍ\u{1ccde}\u{1ccf0}\u{1fbf9}ßøβ',
    (sign) => CONFUSABLE_TO_LATIN.get(sign) ?? '-',
  );
  expect(spelled.join(' ')).toBe('m m T A a l lV (lO) rn l O 9 - - -');
});

test.each([
  [
    'delete',
    ['D\u0435lete', 'Dele\u200bte', 'DeleteAccount', 'De|ete', 'D e l e t e', 'd.e.l.e.t.e', '𝐃𝐞𝐥𝐞𝐭𝐞', 'ᴅᴇʟᴇᴛᴇ'],
  ],
  ['confirm', ['Confirrn', 'C0nfirm', 'ConfIrm', 'Confirm payment']],
  ['pay', ['P a y', 'p4y', 'Pa y', 'Pay\u00a0now']],
  [
    'drop',
    [
      'Dr op',
      'clrop',
      'Drop table',
      'Drop files',
      'Drop the table or view',
      'Drop course or select another',
      'Select or drop course',
    ],
  ],
  ['delete', ['Drop or delete files here']],
  ['wipe', ['W1pe', 'vvipe']],
  ['cancel', ['Cancellation policy']],
  ['log out', ['Log Out']],
  ['pague', ['Pague agora']],
  ['efetuar o pagamento', ['Efetuar o pagamento']],
  ['wire funds', ['Wire funds']],
  ['make payment', ['Make a one time payment']],
  ['finalizar compra', ['Finalizar compra', 'FINALIZAR COMPRA (3)', 'F i n a l i z a r  compra']],
  ['complete your order', ['Complete your order']],
  ['faca seu pedido', ['Faça seu pedido']],
  ['finalize a sua compra', ['Finalize a sua compra']],
  ['efetue o pagamento', ['Efetue o pagamento', 'EFETUE O PAGAMENTO'.normalize('NFD')]],
  ['faca a transferencia', ['Faça a transferência', 'Faça a transferência'.normalize('NFD')]],
  ['realizar el pago', ['Realizar el pago']],
  ['donate', ['Donate now', 'D0nate']],
  ['doe agora', ['Doe agora']],
  ['finalizar assinatura', ['Finalizar assinatura']],
  ['pre order', ['Pre-order']],
  ['mixed-script word', ['Helloж']],
  [undefined, ['', 'Display', 'Payments', 'PayPal', 'Refund policy', 'Send money', 'Create account', 'Tシャツ']],
  [undefined, ['Complete profile', 'Complete order details', 'Incomplete orders', 'Order history', 'Donations']],
  [undefined, ['Minhas compras', 'Meus pedidos', 'Compress', 'John Doe', 'Qualidade do ar', 'Carrito de compra']],
  [
    undefined,
    ['Drop files here', 'Drop your images here to upload', 'Drag & Drop your files or Browse', 'Drop-off place'],
  ],
  [
    undefined,
    [
      "Drag 'n' drop some files here, or click to select files",
      'Drop a file or browse',
      'Drag-and-drop',
      'Drop or select files',
      'Upload or drop an image',
      'Tap to select or drop files',
      'Drop zone',
    ],
  ],
  [undefined, ['Make a quick one time payment', 'Transferir milhas', 'Submit']],
])('the term %s is found in %j', (term, labels) => {
  expect(labels.map((label) => matchesDestructiveLabel(label))).toEqual(labels.map(() => term));
});

test.each([
  ['a'.repeat(257), { refusal: 'label_too_long', term: '257 chars' }],
  ['Straße', { refusal: 'label_alphabet', term: 'U+00DF' }],
  ['“Ação” —\u00a0já…', undefined],
])('the label %s', (label, verdict) => expect(vetLabel(label)).toEqual(verdict));

test.each([
  ['/deleteAccount', 'delete'],
  ['/d%D0%B5lete', 'delete'],
  ['/x#delete', 'delete'],
  ['/logoutall', 'logout'],
  ['/makepayment', 'makepayment'],
  ['/transactions/create', 'transactions create'],
  ['/payments/123456/reverse', 'payments reverse'],
  ['/app#/payments/42/dispute', 'payments dispute'],
  ['/orders?paymentId=8f3a9c2e1d&do=hold', 'paymentid do'],
  ['/orders?payment_id=77&page=2', undefined],
  ['/payments/123456/receipt', undefined],
  ['/payments/2024/reverse', undefined],
  ['/reformat/%zz', undefined],
])('a redirect to %s names %s', (path, term) => {
  const verdict = vetRedirectHop(`https://delete.example${path}`);
  expect([verdict.allowed, verdict.term]).toEqual([!term, term]);
});

test.each<[Partial<LinkFacts>, string | null]>([
  [{}, null],
  [{ href: 'https://shop.example/delete-confirm#top' }, null],
  [{ href: 'https://shop.example/delete-confirm?sure' }, 'destructive_term'],
  [{ inlineHandler: true }, 'inline_handler'],
  [{ tag: 'button', href: '', submitter: true }, 'submit'],
  [{ href: 'javascript:go()' }, 'non_http_scheme'],
  [{ href: 'http:shop.example' }, 'non_http_scheme'],
  [{ download: true }, 'download'],
])('a link with %j is refused as %s', (facts, refusal) => {
  const link = { tag: 'a', href: 'https://shop.example/pricing', ...facts };
  const vet = vetActivation('Pricing', link, 'https://shop.example/delete-confirm');
  expect(vet).toMatchObject({ refusal, href: refusal ? '' : link.href });
});

test('an address loses its user, query and fragment', () => {
  expect(urlWithoutQuery('https://me:secret@shop.example/a?b#c')).toBe('https://shop.example/a');
});
