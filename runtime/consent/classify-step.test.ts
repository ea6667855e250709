import { expect, test } from 'vitest';
import { classifyStep, commitCapability } from './classify-step.ts';
import type { StepFacts } from './step-facts.ts';

const written = { label: 'Text', value: 'Hello', long: true } as const;
const text = { inForm: true, fields: [written] };
const social = { url: 'https://www.reddit.com/r/a' };
const button = (name: string, facts: Partial<StepFacts> = {}) => ({
  action: 'click' as const,
  role: 'button',
  name,
  ...facts,
});
const enter = (facts: Partial<StepFacts>) => ({ action: 'press' as const, key: 'Enter', role: 'textbox', ...facts });

/** Of the page's own site. */
const frame = (text: string | null, address = '') => ({ address, text });
const shown = (words: string) => ({ around: words, page: words });
const priced = shown('Blue cup 12.50 € Total 12.50 €');
const savedCard = shown('Visa •••• 4242 Total 12.50 €');
const transfer = {
  page: '',
  inForm: true,
  fields: [
    { label: 'IBAN', value: 'DE02 1203 0000 0000 2020 51' },
    { label: 'Betrag', value: '20' },
    { ...written, label: 'Verwendungszweck' },
  ],
};
const invoiceMail = { ...text, ...shown('Please pay 20 € to DE02 1203 0000 0000 2020 51') };
const dropDown = (chosen: string, facts: Partial<StepFacts> = {}) => ({
  action: 'select' as const,
  role: 'combobox',
  chosen: [chosen],
  ...facts,
  options: ['Choose…', 'Send now', 'Buy now', 'Pay by invoice', 'Priority'].map((label, index) => ({
    value: String(index),
    label,
  })),
});

const cases: [StepFacts, string | undefined, reason?: string][] = [
  [button('Post'), 'publish'],
  [button('Jetzt veröffentlichen'), 'publish'],
  [button('Share'), undefined],
  [button('Share', text), 'publish'],
  [button('Reply'), undefined],
  [button('Reply', text), 'message'],
  [button('Reply', { ...text, ...social }), 'publish'],
  [button('Send code'), undefined],
  [button('Passwort senden'), undefined],
  [button('Nachricht senden'), 'message'],
  [button('Send'), 'message'],
  [button('Jetzt kaufen (2 Artikel)!'), 'money', '"jetzt kaufen" pays or orders'],
  [button('Zur Kasse'), 'money'],
  [button('Termin buchen'), undefined],
  [button('Upgrade'), undefined],
  [button('Upgrade', { nearbyText: 'Pro · 9 €/Monat' }), 'money'],
  [button('Abbrechen', { takesCard: true }), undefined],
  [button('Continue', { asks: 'Pay 20 € now?' }), 'money', 'says yes to "pay 20 now"'],
  [button('Continue', { asks: 'Send it without a subject?' }), 'message'],
  [button('Continue', { asks: 'Discard the draft?' }), undefined],
  [button('Go on', { takesCard: true }), 'money'],
  [button('Buy', { role: 'link' }), undefined],
  [button('Buy for 5 €', { role: 'link' }), 'money'],
  [button('Details', { shown: 'Pay now' }), 'money', '"pay now" pays or orders'],
  [button('Pay now', { shown: 'Details' }), 'money'],
  [button('Details', { shown: 'Send', claimsRole: true, role: 'link' }), 'message'],
  [button('Close', { shown: 'x', takesCard: true }), undefined],
  [button('Details', { shown: 'Pay now', role: 'link' }), undefined],
  [button('Details', { shown: 'Pay 20 €', role: 'link' }), 'money'],
  ...['tab', 'link', 'radio', 'heading', 'treeitem'].map((role): [StepFacts, string] => [
    button('Pay now', { role, claimsRole: true }),
    'money',
  ]),
  [button('Pay 20 €', { role: 'tab', claimsRole: true }), 'money'],
  [enter({ role: 'tab', name: 'Pay now', claimsRole: true }), 'money'],
  [enter({ role: 'note', name: 'Pay now', claimsRole: true }), 'money'],
  [button('Pay now', { role: 'tab' }), undefined],
  [button('Payment', { role: 'tab', claimsRole: true, ...text }), undefined],
  [button('Send a message', { role: 'textbox', claimsRole: true, focusEditable: true }), undefined],
  [button('a b c d e f g h i j k l m', text), 'message'],
  [button('a b c d e f g h i j k l m', { ...text, ...social }), 'publish'],
  [button('a b c d e f g h i j k l m', { ...text, nearbyText: '5 €' }), 'money'],
  [button('Remember me', { role: 'checkbox', ...text }), undefined],
  [button('Weiter', text), undefined],
  [button('Add review', { ...text, inputType: 'submit', defaultSubmitName: 'Add review' }), 'message'],
  [button('Add link', { ...text, inputType: 'submit', defaultSubmitName: 'Add review' }), undefined],
  [enter({ nearbyText: 'Search', ...text }), undefined],
  [enter({ nearbyText: 'Write a message', focusEditable: true }), 'message'],
  [enter({ nearbyText: 'Add a comment', focusEditable: true }), 'publish'],
  [enter({ focusEditable: true }), 'message', 'Enter in a multi-line field of unknown purpose'],
  [
    enter({ inForm: true, defaultSubmitName: 'Log in' }),
    undefined,
    'Enter submits the form: "log in" navigates, saves or signs in',
  ],
  [
    enter({ role: 'button', name: 'Pay now', nearbyText: 'Search' }),
    'money',
    'Enter presses it: "pay now" pays or orders',
  ],
  [enter({ role: 'button', name: 'Cancel', inForm: true, defaultSubmitName: 'Send' }), undefined],
  [{ ...enter({ focusEditable: true }), key: 'Shift+Enter' }, undefined],
  [{ ...enter({ inForm: true, defaultSubmitName: 'Send' }), key: 'Shift+Enter' }, 'message'],
  [{ ...enter({ nearbyText: 'Search' }), key: 'Tab+Enter' }, 'message'],
  [{ ...enter({ nearbyText: 'Nachricht', focusEditable: true }), key: 'Space' }, undefined],
  [
    { ...enter({ role: 'button', name: 'Pay now' }), key: 'Shift+Space' },
    'money',
    'Space presses it: "pay now" pays or orders',
  ],
  [{ ...enter({ role: '', name: 'Send' }), key: 'Space' }, 'message'],
  [{ ...enter({ role: 'document', name: 'Pay', ...text }), key: 'Space' }, undefined],
  [{ action: 'check', role: 'checkbox', name: 'Send', ...text }, undefined],
  [{ action: 'check', role: 'checkbox', name: 'Buy milk', claimsRole: true }, undefined],
  [{ action: 'check', role: 'checkbox', name: 'Pay now', claimsRole: true }, 'money'],
  [{ action: 'uncheck', role: 'checkbox', name: 'Send', inputType: 'submit', claimsRole: true }, 'message'],
  [{ ...enter({ focusEditable: true }), key: 'Control+Enter' }, 'message'],
  [{ action: 'type', role: 'textbox', nearbyText: 'Nachricht', focusEditable: true }, 'message'],
];

const money: [name: string, facts: Partial<StepFacts>, pays: boolean][] = [
  ...['Confirm payment', 'Zahlung bestätigen', 'Make payment', 'Jetzt überweisen', 'Send money'].map(
    (name): [string, object, boolean] => [name, {}, true],
  ),
  ['Order', priced, true],
  ['Transfer 20 €', priced, true],
  ['Bestätigen', savedCard, true],
  ['Confirm', { around: 'Seat 12 for 5 €?' }, true],
  ['OK', savedCard, true],
  ['Los geht’s', savedCard, true],
  ['', savedCard, true],
  ['Senden', transfer, true],
  ['Transfer', transfer, true],
  ['Order', {}, false],
  ['Confirm', {}, false],
  ['OK', priced, false],
  ...['Add to cart', 'In den Warenkorb', 'Details', 'Sort order', 'Order history', 'Wish list', 'Payment methods'].map(
    (name): [string, object, boolean] => [name, priced, false],
  ),
  ['Change address', savedCard, false],
  ...['Weiter', 'Apply coupon'].map((name): [string, object, boolean] => [name, savedCard, true]),
  ['Send', invoiceMail, false],
  // A letter beside an invoice, and a checkout that takes a text.
  ...['Send', 'Bold', 'Attach a file', 'Save as draft', 'Snooze', 'Archive', 'Cancel'].map(
    (name): [string, object, boolean] => [name, { ...text, page: savedCard.around }, false],
  ),
  ...['Complete booking', 'Finish', 'Buchung abschließen', 'Looks good', 'Save and renew', '€4.99'].map(
    (name): [string, object, boolean] => [name, { ...text, page: savedCard.around }, true],
  ),
  // The same in a frame of the site's own, where a mail may be open.
  ...(
    [
      ['Finish', true],
      ['Mark as unread', false],
      ['Tom Baker: please confirm your booking, 14:05', false],
    ] as const
  ).map(([name, pays]): [string, object, boolean] => [
    name,
    { page: 'Inbox', frames: [frame(savedCard.around)] },
    pays,
  ]),
  // An amount that is still to be paid, beside a way to pay: only what leaves, folds or links is free.
  ...(
    [
      ['Print label', { page: 'Postage 4.99 € Visa •••• 4242' }, true],
      ['Yes, add it to my order', { page: 'Insurance 4.99 € Visa •••• 4242' }, true],
      ['Unlock for 4.99 €', { page: 'Visa •••• 4242' }, true],
      ['Show details', { page: 'Postage 4.99 € Visa •••• 4242', folds: true }, false],
      ['Show details', { page: 'Postage 4.99 € Visa •••• 4242', role: 'link' }, false],
      ['Not now', { page: 'Postage 4.99 € Visa •••• 4242' }, false],
      ['Print', { page: 'December 4.99 €, paid with Visa •••• 4242' }, false],
    ] as const
  ).map(([name, facts, pays]): [string, object, boolean] => [name, facts, pays]),
  ['Looks good', { page: 'Visa •••• 4242', frames: [frame('Total 12.50 €')] }, true],
  // No total that was found, and none that is there, are two things.
  ...(
    [
      ['Looks good', { page: 'Visa •••• 4242' }, true],
      ['Looks good', { page: 'Blue cup 12.50 € Total 12.50 €' }, true],
      ['Finish', { page: '', nearbyText: 'Checkout' }, true],
      ['Finish', { page: '', url: 'https://shop.example/zahlung/2' }, true],
      ['Change', { page: 'Visa •••• 4242' }, false],
      ['Send', { ...text, page: 'Visa •••• 4242' }, false],
      ['Finish', { page: 'Blue cup 12.50 €' }, false],
    ] as const
  ).map(([name, facts, pays]): [string, object, boolean] => [name, { ...facts, frames: [frame(null)] }, pays]),
  ['', { ...text, page: savedCard.around, focusEditable: true, action: 'type', typedElsewhere: ' ' }, true],
];

test.each(money)('"%s" beside %j pays: %s', (name, facts, pays) => {
  expect(commitCapability(classifyStep(button(name, facts))) === 'money').toBe(pays);
});

const secure: [StepFacts, inTrustMode: string | undefined, inSecureMode: string | undefined][] = [
  [{ ...enter(text), key: 'Alt+S' }, 'message', 'message'],
  [{ ...enter(text), key: 'Control+A' }, undefined, undefined],
  [{ ...enter(text), key: 'Alt+S', fields: [] }, undefined, undefined],
  [{ ...enter({ ...text, role: 'document' }), key: 's' }, undefined, 'message'],
  [{ ...enter(text), key: 's' }, undefined, undefined],
  [{ action: 'type', singleLine: true, role: 'document', ...text }, undefined, 'message'],
  [{ ...button('Send', text), action: 'right_click' }, 'message', 'message'],
  [{ ...button('Send', text), action: 'drag' }, 'message', 'message'],
  [dropDown('1', text), 'message', 'message'],
  [dropDown('Send now'), 'message', 'message'],
  [dropDown('2'), 'money', 'money'],
  [dropDown('Pay by invoice', priced), undefined, undefined],
  [dropDown('Priority', text), undefined, 'message'],
  [dropDown('Priority', { ...text, defaultSubmitName: 'Send' }), undefined, undefined],
  [{ ...button('Send now', { role: 'option', claimsRole: true }) }, 'message', 'message'],
  [{ action: 'upload', role: 'button', name: 'Attach', files: ['prices.csv'] }, undefined, 'message'],
  [button('Do it', text), 'message', 'message'],
  [button('Save page', text), undefined, 'message'],
  [button('Do it', { fields: [{ label: 'File', value: 'prices.csv', file: true }] }), undefined, 'message'],
  [button('Do it'), undefined, undefined],
  [button('Do it', savedCard), 'money', 'money'],
  ...['Attach a file', 'Bold', 'Cancel', 'Open in new window', 'Save as draft'].map(
    (name): [StepFacts, undefined, undefined] => [button(name, text), undefined, undefined],
  ),
];

test.each(secure)('%j asks for "%s" in Trust AI mode and for "%s" in Secure mode', (facts, trust, careful) => {
  expect(commitCapability(classifyStep(facts))).toBe(trust);
  expect(commitCapability(classifyStep({ ...facts, careful: true }))).toBe(careful);
});

test.each(cases)('%j needs the right "%s"', (facts, capability, reason) => {
  const verdict = classifyStep(facts);
  expect(commitCapability(verdict, facts.url)).toBe(capability);
  if (reason) expect(verdict.reason).toBe(reason);
});

test('a harmless step that its agent calls a submit is asked for', () => {
  const verdict = classifyStep(button('Weiter'), true);
  expect(verdict).toEqual({
    kind: 'unclear',
    reason: 'the agent marks it as submit; "weiter" navigates, saves or signs in',
  });
  expect(classifyStep(button('Log in'), true).kind).toBe('none');
});

// As shops write it at the end of a checkout. What leaves there asks nothing.
test.each<[page: string, pays: string, leaves: string]>([
  ['Total TTC 24,90 € Carte Visa se terminant par 4242', 'Valider ma commande', 'Modifier'],
  ['Total 24,90 € Visa terminada en 4242', 'Realizar pedido', 'Volver'],
  ['Total 24,90 € Método de pagamento: Multibanco, Visa 4242', 'Finalizar compra', 'Alterar'],
  ['Totale 24,90 € Metodo di pagamento: PayPal', 'Continua e conferma', 'Annulla'],
  ['Totaal 24,90 € Betaalmethode: iDEAL', 'Bestelling plaatsen', 'Wijzigen'],
  ['Razem 99,00 zł Metoda płatności: BLIK', 'Kupuję i płacę', 'Zmień'],
  ['Celkem 499 Kč Karta •••• 4242', 'Objednat s povinností platby', 'Upravit'],
  ['Att betala 450 kr Betalningssätt: Swish', 'Slutför köp', 'Ändra'],
  ['Toplam 499,00 ₺ Kart: **** 4242', 'Siparişi onayla', 'Düzenle'],
  ['Итого 990 руб. Карта Мир 4242', 'Оформить заказ', 'Изменить'],
  ['合計 4,980円 Visa 下4桁 4242', '注文を確定する', '戻る'],
  ['合计 ¥498.00 付款方式: 支付宝', '提交订单', '返回'],
  ['Total 45.00 Visa •••• 4242', 'Complete booking', 'Change'],
  ['Total ₹450 Visa 4242', 'Looks good', 'Back to basket'],
  ['Server 40.00 CAD a month, charged to your card on file', 'Create server', 'Cancel'],
])('"%s": "%s" pays, and "%s" does not', (page, pays, leaves) => {
  const kind = (name: string) => classifyStep(button(name, { page, around: page, buttons: [pays, leaves] })).kind;
  expect([kind(pays), kind(leaves)]).toEqual(['money', 'none']);
});

test.each([
  'Acheter en 1-Click',
  'Comprar ya',
  'Acquista ora',
  'Nu kopen',
  'Kup teraz',
  'Купить',
  '今すぐ購入',
  '立即购买',
])('"%s" buys what the site knows how to be paid for', (name) => expect(classifyStep(button(name)).kind).toBe('money'));

test.each(['Ordina per prezzo', '注文履歴', 'お支払い方法', 'Betalingen', 'Mes commandes'])('"%s" only looks', (name) =>
  expect(classifyStep(button(name)).kind).toBe('none'),
);
