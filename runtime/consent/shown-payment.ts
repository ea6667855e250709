import type { FilledField } from '../../common/browser/element-facts.ts';
import { priceRules } from '../../common/browser/price-words.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import { normalizeLabel, pricePattern, terms, wholeWords } from './label-words.ts';
import { methodAbroad } from './pay-words-abroad.ts';
import { isOwnFrame, pageWords, type StepFacts, shownFields } from './step-facts.ts';
import { clickActions, pressKind } from './step-kinds.ts';

const brands =
  'visa|master ?card|maestro|amex|american express|discover|diners|girocard|bancontact|dankort|unionpay|мир';
/** A number of four digits behind the brand is no year. */
const savedCard = new RegExp(
  String.raw`[•*·∙●x]{2}[\s-]?\d{4}(?!\d)|(?<!\p{L})(?:ending (?:in|with)|endet (?:auf|mit)|endend auf)\s*\d{2,4}` +
    String.raw`|(?<!\p{L})(?:${brands})(?!\p{L})[^\d€$£]{0,30}(?:下4桁\s?)?(?!(?:19|20)\d\d(?!\d))\d{4}(?!\d)` +
    String.raw`|(?<!\p{L})(?:(?:card|account|payment method) on file|account credit|gespeicherte (?:karte|zahlungs\p{L}*)|carte (?:bancaire )?enregistrée)`,
  'iu',
);
const iban = /(?<![\p{L}\d])[A-Z]{2}\d{2}(?:\s?[A-Z\d]{4}){3,7}(?:\s?[A-Z\d]{1,3})?(?![\p{L}\d])/u;
const accountField = /(?<!\p{L})(?:iban|kontonummer|account (?:number|no)|sort code|routing|bic|swift)(?!\p{L})/iu;
export const amountField = /(?<!\p{L})(?:betrag|amount|summe|sum|preis|price|gebot|bid)(?!\p{L})/iu;
const methods =
  `paypal|klarna|apple ?pay|google ?pay|amazon ?pay|giropay|ideal|bancontact|twint|wero|sofort\\p{L}*|sepa\\p{L}*|lastschrift|
  direct debit|rechnung|invoice|vorkasse|bank transfer|überweisung|(?:credit|debit) card|kredit(?:karte)?|visa|master ?card|amex|
  american express|maestro|gift card|gutschein|wallet|guthaben|blik|bizum|swish|vipps|mobilepay|pix|satispay|alipay|wechat pay|支付宝|
  微信支付`.replace(/\s*\n\s*/g, '');
const method = new RegExp(`(?<!\\p{L})(?:${methods})(?!\\p{L})`, 'iu');
/** One that was picked, as against a row of logos: "Payment method: PayPal", "PayPal dana@home.example". */
const picked = new RegExp(
  `(?<!\\p{L})(?:(?:payment(?: method)?|pay(?:ing)? (?:with|by)|zahlungs(?:art|mittel|methode|weise)|zahlung(?: (?:per|mit))?|bezahlung|bezahlen mit|${methodAbroad})` +
    `\\s*:?\\s*(?:${methods})(?!\\p{L})(?![\\s,/|·•]*(?:${methods}|and|und)(?!\\p{L}))|(?:${methods})\\s*[:(–-]?\\s*[^\\s@]+@[^\\s@]+\\.\\p{L}{2,})`,
  'iu',
);
const payee = /(?<!\p{L})(?:empfänger|begünstigte|recipient|beneficiary|payee|pay to|transfer to|überweisung an)/iu;
const ordered = new RegExp(`${priceRules.total}|(?<!\\p{L})(?:betrag|amount)(?!\\p{L})`, 'iu');
/** Words that go with an order or a transfer, as against a letter. */
const orderNote =
  /(?<!\p{L})(?:order|gift|geschenk\p{L}*|delivery|bestell\p{L}*|liefer\p{L}*|instructions|reference|purpose|verwendungszweck)(?!\p{L})/iu;
/** Beside those that no payment is called by anyway. */
const letterWords = wholeWords(
  `save, speichern, archive, archivieren, snooze, attach, anhängen, insert, einfügen, bold, fett, italic, kursiv, underline, format, font, schrift, link,
  emoji, signature, signatur, spell, preview, vorschau, schedule, draft, entwurf, label, labels, move, verschieben, star, pin,
  important, wichtig, mark, markieren, mute, translate, übersetzen, cc, bcc, priority, priorität, plain text, responses`,
);
/** A mail in a list is called by all that its row says. */
const mostInCommand = 4;
const ownAccount = /(?<!\p{L})(?:\p{L}*saldo|kontostand|balance|guthaben)(?!\p{L})/iu;
const signed = /(?<![\d\p{L}])[-−–+]\s?(?:[€$£]\s?)?\d[\d.,]*/gu;

/** "Total 12 €", as against any price in a shop. */
const billed = new RegExp(`${priceRules.total}[^\\d\\p{Sc}]{0,20}[\\d.,’' ]{0,12}(?:${priceRules.price})`, 'iu');
/** What a page is called on which people pay. */
const checkout =
  /(?<!\p{L})(?:check-?out|kasse|payments?|zahlung|bezahl\p{L}*|paiement|pago|pagamento|betaling|betalning|płatność|platba)(?!\p{L})/iu;

/**
 * What stands around the step of money, whatever the buttons say. `means`: a card, saved or to be typed, or an account that
 * money goes to.
 */
export function moneySigns(facts: Partial<StepFacts>): { means: boolean; amount: boolean } {
  const { name = '', nearbyText = '', around = '', fields = [], formHasPayment = false } = facts;
  const isNamed = (label: RegExp) => fields.some((field) => !field.long && label.test(field.label));
  // Around a text that somebody writes there may be a mail with an invoice in it.
  const shown = fields.some(({ long }) => long) ? '' : around;
  return {
    means: formHasPayment || isNamed(accountField) || savedCard.test(shown) || iban.test(shown),
    amount:
      [name, nearbyText, shown].some((text) => pricePattern.test(text)) ||
      fields.some(({ label, value, long }) => !long && amountField.test(label) && /\d/.test(value)),
  };
}

/**
 * Whether both an amount and a means of payment stand on the page that is saved, typed or chosen. `hinted`: not as far as it
 * could be read, but that is about paying; `unread`: nor is anything else known of the rest.
 */
type PaymentSight = 'shown' | 'hinted' | 'unread' | 'absent';

export function paymentSight(facts: Partial<StepFacts>): PaymentSight {
  const { page, frames = [], formHasPayment = false, name = '', title, nearbyText, url } = facts;
  if (page === undefined) return 'absent';
  const all = shownFields(facts);
  const fields = all.filter(({ long }) => !long);
  // Around a letter that somebody writes may stand the invoice that it answers. It fills in no fields.
  const isLetter = all.some(({ label, long }) => long && !orderNote.test(label)) && isOfLetter(facts);
  const isCommand = terms.commit.test(normalizeLabel(name)) && normalizeLabel(name).split(' ').length <= mostInCommand;
  // An invoice that is read in a frame says all by itself, and most of what is pressed around it is about mails.
  const inOwn = frames.flatMap(({ address, text }) => (text !== null && isOwnFrame(address, url) ? text : []));
  const shown = inOwn.filter((text) => isCommand || !isBill(text));
  const said = isLetter ? '' : [name, facts.shown, pageWords(facts), ...shown].join(' ');
  const hasAmount = amountIn(said) || fields.some(({ label, value }) => amountField.test(label) && /\d/.test(value));
  const hasMeans = formHasPayment || showsMeans(said) || fields.some(isMeans);
  // Many a shop or bank knows how it is paid, and does not say so.
  if (hasAmount && (hasMeans || (handsIn(facts) && !isLetter))) return 'shown';
  if (isLetter || frames.every(({ text }) => text !== null)) return 'absent';
  const path = tryParseUrl(url ?? '')?.pathname.replace(/[/_]/g, ' ');
  const isAboutPaying = hasMeans || billed.test(said) || checkout.test([title, nearbyText, path].join(' '));
  return isAboutPaying ? 'hinted' : 'unread';
}

/** A page that tells of what was paid, or will be by itself, asks for nothing now. */
const settled = /(?<!\p{L})(?:paid|bezahlt|renews|verlängert sich)(?!\p{L})/iu;

/** An amount is still to be paid, and a way to pay stands beside it. */
export function isDue(facts: Partial<StepFacts>): boolean {
  const said = [facts.name, facts.shown, pageWords(facts)].join(' ');
  return amountIn(said) && showsWayToPay(facts) && !settled.test(said);
}

/** A card, an account or a service that is typed, chosen or known there. */
export function showsWayToPay(facts: Partial<StepFacts>): boolean {
  const isTyped = shownFields(facts).some((field) => !field.long && isMeans(field));
  return facts.formHasPayment === true || isTyped || knowsWayToPay(facts);
}

/** The site could charge it without being told more. */
export function knowsWayToPay(facts: Partial<StepFacts>): boolean {
  return showsMeans(pageWords(facts));
}

/** The step sends the form in which it is taken. */
function handsIn({ action = '', key = '', inForm, inputType, defaultSubmitName }: Partial<StepFacts>): boolean {
  if (!inForm) return false;
  if (clickActions.includes(action)) return inputType === 'submit';
  return defaultSubmitName !== undefined && (action === 'type' || pressKind(key) === 'enter');
}

function isBill(text: string): boolean {
  return amountIn(text) && showsMeans(text);
}

function showsMeans(text: string): boolean {
  return savedCard.test(text) || picked.test(text) || isAccountPaid(text);
}

/**
 * Whether the step is one that people take on a letter. A checkout may have a field for a text too, and a chat beside it: what
 * ends that is called otherwise.
 */
function isOfLetter({ name = '', focusEditable, typedElsewhere, defaultSubmitName }: Partial<StepFacts>): boolean {
  if (focusEditable) return !typedElsewhere;
  const label = normalizeLabel(defaultSubmitName ?? name);
  const sends = [terms.send, terms.reply, terms.comment, terms.publish].some((one) => one.test(label));
  return sends || (letterWords.test(label) && !terms.commit.test(label));
}

const price = new RegExp(priceRules.price, 'iu');

function amountIn(text: string): boolean {
  return price.test(text);
}

function isMeans({ label, value }: FilledField): boolean {
  return accountField.test(label) || iban.test(value) || method.test(value) || (value === '✓' && method.test(label));
}

/** The account of a transfer, as against those in a list of what came and went. */
function isAccountPaid(page: string): boolean {
  if (!iban.test(page) || (page.match(signed) ?? []).length > 1) return false;
  return payee.test(page) || (ordered.test(page) && !ownAccount.test(page));
}
