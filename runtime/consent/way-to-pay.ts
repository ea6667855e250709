// Whether something can be paid where a step is taken: not by a price, which stands on any shop's page, but by a card, an account
// or a service that is typed, chosen or known there.

import type { FilledField } from '../../common/browser/element-facts.ts';
import { priceRules } from '../../common/browser/price-words.ts';
import { webSteps } from '../../common/browser/web-steps.ts';
import { isPaymentNumber } from '../../common/secrets/payment-numbers.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import { isPlainLabel, money, normalizeLabel, terms } from './label-words.ts';
import { isOwnFrame, pageWords, type StepFacts, shownFields } from './step-facts.ts';
import { pressKind } from './step-kinds.ts';

const brands =
  'visa|master ?card|maestro|amex|american express|discover|diners|girocard|bancontact|dankort|unionpay|мир';
const fourDigits = String.raw`\p{Nd}{4}(?!\p{Nd})`;
/** Dots in place of the other digits, in any language. A code by text message comes to a number that is written so too. */
const masked = new RegExp(String.raw`(?:[•*＊·∙⋅●]{2}|(?<!\p{L})x{2,4})[\s\p{Cf}-]{0,3}${fourDigits}`, 'iu');
/** A number of four digits behind the brand is no year. */
const savedCard = new RegExp(
  String.raw`(?<!\p{L})(?:${brands})(?!\p{L})[^\p{Nd}€$£]{0,30}(?:下4桁\s?)?(?!(?:19|20)\d\d(?!\d))${fourDigits}` +
    String.raw`|(?<!\p{L})(?:ending (?:in|with)|endet (?:auf|mit)|endend auf)\s*\d{2,4}` +
    String.raw`|(?<!\p{L})(?:(?:card|account|payment method) on file|account credit|gespeicherte (?:karte|zahlungs\p{L}*)|carte (?:bancaire )?enregistrée)`,
  'iu',
);
const iban = /(?<![\p{L}\d])[A-Z]{2}\d{2}(?:\s?[A-Z\d]{4}){3,7}(?:\s?[A-Z\d]{1,3})?(?![\p{L}\d])/u;
const accountField = /(?<!\p{L})(?:iban|kontonummer|account (?:number|no)|sort code|routing|bic|swift)(?!\p{L})/iu;
export const amountField = /(?<!\p{L})(?:betrag|amount|summe|sum|preis|price|gebot|bid)(?!\p{L})/iu;
const apps = [
  'paypal|klarna|apple ?pay|g(?:oogle)? ?pay|amazon ?pay|giropay|ideal|bancontact|twint|wero|blik|bizum|swish|vipps|mobilepay|pix|satispay',
  'alipay|wechat pay|支付宝|微信支付',
].join('|');
const services = [
  `${apps}|${brands}|sofort\\p{L}*|sepa\\p{L}*|lastschrift|direct debit|rechnung|invoice|vorkasse|bank transfer|überweisung`,
  '(?:credit|debit) card|kredit(?:karte)?|gift card|gutschein|wallet|guthaben',
].join('|');
/** On a button, it is the one that is picked; beside other words, where there is a bill. */
const wallet = new RegExp(`^(?:${apps})$`, 'u');
const namesWallet = new RegExp(`(?<!\\p{L})(?:${apps})(?!\\p{L})`, 'u');
const service = new RegExp(`(?<!\\p{L})(?:${services})(?!\\p{L})`, 'iu');
/** One that was picked, as against a row of logos: "Payment method: PayPal", "付款方式: 支付宝", "PayPal dana@home.example". */
const picked = new RegExp(
  [
    `(?:(?<!\\p{L})(?:payment(?: method)?|pay(?:ing)? (?:with|by)|zahlungs(?:art|mittel|methode|weise)|zahlung(?: (?:per|mit))?`,
    `|bezahlung|bezahlen mit)\\s*:?\\s*(?:${services})|\\p{L}\\s?[:：]\\s*(?:${apps}))(?!\\p{L})`,
    `(?![\\s,/|·•]*(?:${services}|and|und)(?!\\p{L}))|(?:${services})\\s*[:(–-]?\\s*[^\\s@]+@[^\\s@]+\\.\\p{L}{2,}`,
  ].join(''),
  'iu',
);
const payee = /(?<!\p{L})(?:empfänger|begünstigte|recipient|beneficiary|payee|pay to|transfer to|überweisung an)/iu;
const ownAccount = /(?<!\p{L})(?:\p{L}*saldo|kontostand|balance|guthaben)(?!\p{L})/iu;
const signed = /(?<![\d\p{L}])[-−–+]\s?(?:[€$£]\s?)?\d[\d.,]*/gu;
/** Words that go with an order or a transfer, as against a letter. */
const orderNote =
  /(?<!\p{L})(?:order|gift|geschenk\p{L}*|delivery|bestell\p{L}*|liefer\p{L}*|instructions|reference|purpose|verwendungszweck)(?!\p{L})/iu;
const price = new RegExp(priceRules.price, 'iu');
/** "Total 12 €", as against any price in a shop. */
const billed = new RegExp(`${priceRules.total}[^\\d\\p{Sc}]{0,20}[\\d.,’' ]{0,12}(?:${priceRules.price})`, 'iu');
/** What a page is called on which people pay. */
const checkout =
  /(?<!\p{L})(?:check-?out|kasse|payments?|zahlung|bezahl\p{L}*|paiement|pago|pagamento|betaling|betalning|płatność|platba)(?!\p{L})/iu;
/** A page that tells of what was paid, or will be by itself, asks for nothing now. */
const settled = /(?<!\p{L})(?:paid|bezahlt|renews|verlängert sich)(?!\p{L})/iu;
/** A mail in a list is called by all that its row says. */
const mostInCommand = 4;

/**
 * Whether a press may pay there. `hidden`: no way to pay is shown, but the step hands in a form beside an amount, and many shops
 * know a card that they do not show. `loading`: a part that is still to come may say so, on a page about paying; `unread`: nor is
 * anything else known of the rest.
 */
type PaymentSight = 'shown' | 'hidden' | 'loading' | 'unread' | 'absent';

export function paymentSight(facts: Partial<StepFacts>): PaymentSight {
  const { page, frames = [], title, nearbyText, url, isPaidThere, name = '', numbers = [], role } = facts;
  if (facts.takesCard || frames.some(({ takesCard }) => takesCard)) return 'shown';
  if (page === undefined) return 'absent';
  const label = normalizeLabel(name);
  if (wallet.test(label)) return 'shown';
  const isLetter = isOfLetter(facts);
  const said = isLetter ? '' : wordsFor(facts);
  if (knowsWay(said, facts.code) || shownFields(facts).some(isWay)) return 'shown';
  if (isLetter) return 'absent';
  if (numbers.some((line) => isCard(line, facts.code === undefined || price.test(said)))) return 'shown';
  if (namesWallet.test(label) && billed.test(said)) return 'shown';
  const hasAmount = showsAmount(facts, said);
  // A link mostly goes on in the shop.
  if (isPaidThere ? hasAmount || role !== 'link' : hasAmount && handsIn(facts)) return 'hidden';
  if (frames.every(({ text }) => text !== null)) return 'absent';
  const path = tryParseUrl(url ?? '')?.pathname.replace(/[/_]/g, ' ');
  return billed.test(said) || checkout.test([title, nearbyText, path].join(' ')) ? 'loading' : 'unread';
}

export function showsAmount(facts: Partial<StepFacts>, said = wordsFor(facts)): boolean {
  const fields = shownFields(facts).filter(({ long }) => !long);
  return price.test(said) || fields.some(({ label, value }) => amountField.test(label) && /\d/.test(value));
}

/** A total is still to be paid, and no button there could do it. */
export function isPaidByLink(facts: Partial<StepFacts>): boolean {
  return facts.buttons?.every(isPlainLabel) === true && isDue(facts) && billed.test(wordsFor(facts));
}

/** An amount is still to be paid. */
export function isDue(facts: Partial<StepFacts>): boolean {
  const said = wordsFor(facts);
  return price.test(said) && !settled.test(said);
}

/** What the page says around the step, with its frames. A bill in a frame of its own may be a mail that is read there. */
function wordsFor(facts: Partial<StepFacts>): string {
  const { frames = [], name = '', shown, url } = facts;
  const label = normalizeLabel(name);
  const isCommand = money.commits.test(label) && label.split(' ').length <= mostInCommand;
  const inOwn = frames.flatMap(({ address, text }) => (text !== null && isOwnFrame(address, url) ? text : []));
  return [name, shown, pageWords(facts), ...inOwn.filter((text) => isCommand || !knowsWay(text))].join(' ');
}

/** A site could charge it without being told more. */
function knowsWay(text: string, code?: StepFacts['code']): boolean {
  return isCard(text, code === undefined || price.test(text)) || picked.test(text) || isAccountPaid(text);
}

/** `isBilled`: dots before digits are no telephone's, to which a code went. */
function isCard(text: string, isBilled: boolean): boolean {
  return savedCard.test(text) || (isBilled && masked.test(text));
}

/** It is typed or chosen there. */
function isWay({ label, value, long }: FilledField): boolean {
  if (long) return false;
  if (accountField.test(label) || iban.test(value) || isPaymentNumber(value)) return true;
  return service.test(value) || (value === '✓' && service.test(label));
}

/** The account of a transfer, as against those in a list of what came and went. */
function isAccountPaid(page: string): boolean {
  if (!iban.test(page) || !price.test(page) || (page.match(signed) ?? []).length > 1) return false;
  return payee.test(page) || !ownAccount.test(page);
}

/** The step sends the form in which it is taken. */
function handsIn({ action, key = '', inForm, inputType, defaultSubmitName }: Partial<StepFacts>): boolean {
  if (!inForm) return false;
  if (action && webSteps[action].by === 'click') return inputType === 'submit';
  return defaultSubmitName !== undefined && (action === 'type' || pressKind(key) === 'enter');
}

/**
 * Whether the step is one that people take on a letter: around it may stand the invoice that it answers. A checkout may have a
 * field for a text too, and a chat beside it: what ends that is called otherwise.
 */
function isOfLetter(facts: Partial<StepFacts>): boolean {
  const { name = '', focusEditable, typedElsewhere, defaultSubmitName } = facts;
  if (!shownFields(facts).some(({ label, long }) => long && !orderNote.test(label))) return false;
  if (focusEditable) return !typedElsewhere;
  const label = normalizeLabel(defaultSubmitName ?? name);
  return [terms.send, terms.reply, terms.comment, terms.publish].some((one) => one.test(label)) || isPlainLabel(name);
}
