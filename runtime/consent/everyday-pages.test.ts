import { expect, test } from 'vitest';
import { classifyStep, commitCapability } from './classify-step.ts';
import type { StepFacts } from './step-facts.ts';

// What everyday buttons come to. "pays" stays closed in Secure mode, where "may pay" is a question about this step alone. Elsewhere
// both ask, if the person wants to be asked about money. Nobody can lift a wrong "pays", and a wrong "free" costs money.

const ends = { inForm: true, inputType: 'submit' };
const cardFields = { ...ends, takesCard: true };
const written = { ...ends, fields: [{ label: '', value: 'مرحبا، أرسل لك الملف غدا.', long: true as const }] };
const total = 'Blue cup 45.00 € Total 45.00 €';
const known = `${total} Visa •••• 4242`;
const frame = (text: string | null) => ({ frames: [{ address: 'https://cards.example/', text }] });

type Decision = 'pays' | 'may pay' | 'sends' | 'free';

test.each<[page: string, button: string, Decision, more?: Partial<StepFacts>]>([
  // A price alone pays nothing.
  ['Lake room 120 € a night', 'Choose Lake room', 'free'],
  ['Lake room 120 € a night', 'Choose Lake room', 'may pay', ends],
  ['T-shirt $19.99 Size M', 'Select', 'free'],
  ['Menu 45 €', 'Reserve a table', 'may pay', ends],
  ['Your bid 50 €', 'Confirm bid', 'may pay'],
  ['Ihr Gebot 50 €', 'Gebot abgeben', 'may pay'],
  ['7 days free, then 9.99 € per month', 'Register', 'may pay', ends],
  ['Blue cup 12.50 €', 'Add to cart', 'free', ends],
  ['Blue cup 12.50 €', 'Search', 'free', ends],
  ['Table for two, Friday at 7', 'Confirm booking', 'free', ends],
  [total, 'Place order', 'pays'],
  [total, 'Order', 'pays'],
  ['', 'Order', 'free'],
  [total, 'Continue', 'may pay', ends],
  ['', 'Jetzt kaufen', 'pays'],
  ['', 'Zur Kasse', 'may pay'],

  // Beside a way to pay, no list has to know the price or the button.
  ['12 euros in all, charged to your Visa •••• 4242', 'Get my tickets', 'may pay'],
  [known, 'Place order', 'pays'],
  [known, 'Complete booking', 'pays'],
  [known, 'Confirm address', 'may pay'],
  [known, 'Continue', 'may pay'],
  [known, 'Continue (and buy)', 'may pay'],
  [known, 'Cancel', 'free'],
  [known, 'Yes, add it to my order', 'may pay'],
  [known, 'Go', 'free', { role: 'link', buttons: ['Pay now'] }],
  [known, 'Go', 'may pay', { role: 'link', buttons: ['Change'] }],
  [known, 'My orders', 'free', { role: 'link', buttons: [] }],
  [total, 'Continue', 'may pay', cardFields],
  [total, 'Place order', 'pays', cardFields],
  ['7 days free', 'Start my free trial', 'may pay', cardFields],
  ['Save the lake', 'Weiter', 'may pay', cardFields],
  ['Save the lake', 'Donate', 'pays', cardFields],
  [total, 'Looks good', 'may pay', frame('•••• 4242')],
  [total, 'Looks good', 'may pay', { pageFields: [{ label: 'Nr.', value: '4242 4242 4242 4242' }] }],
  [total, 'Looks good', 'free', { pageFields: [{ label: 'Nr.', value: '4242 4242 4242 4241' }] }],
  [total, 'Looks good', 'may pay', { pageFields: [{ label: 'PayPal', value: '✓' }] }],
  [total, 'Apple Pay', 'pays', ends],
  [total, 'PayPal', 'may pay'],
  [total, 'Continue with PayPal', 'may pay'],
  ['Blue cup 12.50 €', 'Log in with PayPal', 'free'],
  ['المجموع ٤٥ ر.س بطاقة •••• ٤٢٤٢', 'ادفع الآن', 'may pay'],
  ['סה״כ 45 ₪ כרטיס ‎•••• 4242', 'אישור ותשלום', 'may pay'],
  ['合计 ¥498.00 尾号 **** 4242', '确定', 'may pay'],
  ['Итого 990 руб. Карта •• 4242', 'Готово', 'may pay'],

  // Digits that are none of a card, and money that went before.
  ['We sent a code to •••• 4242', 'Verify', 'free', { code: 'near' }],
  ['December 9.99 €, paid with Visa •••• 4242', 'Download', 'free'],
  ['We take Visa, Mastercard and PayPal. Blue cup 12.50 €', 'Choose a colour', 'free'],

  // Once the site was paid, it can charge again.
  ['Insurance 4.99 €', 'Yes, add it', 'free', { role: 'link' }],
  ['Insurance 4.99 €', 'Yes, add it', 'may pay', { role: 'link', isPaidThere: true }],
  ['Insurance', 'Yes, add it', 'may pay', { ...ends, isPaidThere: true }],
  ['Thank you. Total 45.00 €', 'Show my order', 'free', { role: 'link', isPaidThere: true }],

  // Beside a written text, a button that no list knows may send it.
  ...['Envoyer', 'Wyślij', '发送', 'إرسال', 'Enviar'].map((name): [string, string, Decision, object] => [
    '',
    name,
    'sends',
    written,
  ]),
  // The lists are whole in English and German: there, only a form or an address is left to doubt.
  ...['Translate', 'Run', 'Heading 1', 'Übersetzen'].map((name): [string, string, Decision, object] => [
    '',
    name,
    'free',
    { ...written, inputType: 'submit', language: 'de-AT' },
  ]),
  ['', 'Go', 'sends', { ...written, language: 'en', defaultSubmitName: 'Go' }],
  [
    '',
    'Go',
    'sends',
    { ...written, language: 'en', fields: [...written.fields, { label: '', value: 'ann@home.example' }] },
  ],
  ['', 'Send', 'sends', { ...written, language: 'en' }],
  ['', '发送', 'sends', { ...written, language: 'en' }],
  ['', '➤', 'sends', { ...written, language: 'en' }],
  ['', '➤', 'sends', written],
  ['', '>', 'sends', written],
  ...['Annuler', 'Save as draft', 'Bold', '取消'].map((name): [string, string, Decision, object] => [
    '',
    name,
    'free',
    written,
  ]),
])('"%s": "%s" %s %j', (page, name, decision, more = {}) => {
  const facts: StepFacts = { action: 'click', role: 'button', name, page, around: page, ...more };
  const verdict = classifyStep(facts);
  const found = { money: verdict.unsure ? 'may pay' : 'pays', message: 'sends', publish: 'sends', none: 'free' };
  expect(found[commitCapability(verdict) ?? 'none']).toBe(decision);
});
