import type { ElementFacts } from '../../common/browser/element-facts.ts';
import { pricePattern } from './label-words.ts';

const brands =
  'visa|master ?card|maestro|amex|american express|discover|diners|girocard|bancontact|dankort|unionpay|мир';
/** A number of four digits behind the brand is no year. */
export const savedCard = new RegExp(
  String.raw`[•*·∙●x]{2}[\s-]?\d{4}(?!\d)|(?<!\p{L})(?:ending (?:in|with)|endet (?:auf|mit)|endend auf)\s*\d{2,4}` +
    String.raw`|(?<!\p{L})(?:${brands})(?!\p{L})[^\d€$£]{0,30}(?:下4桁\s?)?(?!(?:19|20)\d\d(?!\d))\d{4}(?!\d)` +
    String.raw`|(?<!\p{L})(?:(?:card|account|payment method) on file|account credit|gespeicherte (?:karte|zahlungs\p{L}*)|carte (?:bancaire )?enregistrée)`,
  'iu',
);
export const iban = /(?<![\p{L}\d])[A-Z]{2}\d{2}(?:\s?[A-Z\d]{4}){3,7}(?:\s?[A-Z\d]{1,3})?(?![\p{L}\d])/u;
export const accountField =
  /(?<!\p{L})(?:iban|kontonummer|account (?:number|no)|sort code|routing|bic|swift)(?!\p{L})/iu;
export const amountField = /(?<!\p{L})(?:betrag|amount|summe|sum|preis|price|gebot|bid)(?!\p{L})/iu;

export interface MoneySigns {
  /** A card, saved or to be typed, or an account that money goes to. */
  means: boolean;
  amount: boolean;
}

/** What stands there of money, whatever the buttons say. */
export function moneySigns(facts: Partial<ElementFacts>): MoneySigns {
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
