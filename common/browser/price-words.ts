/** The sources of patterns for what a page says of money. They are used without regard to case, and in web pages too. */
export interface PriceRules {
  price: string;
  total: string;
  /** Lines of a bill that are no article. */
  sums: string;
}

const currency = String.raw`[€$£¥₹₽]|(?<!\p{L})(?:eur|euro|usd|gbp|chf|jpy|sek|nok|dkk|pln|zł)(?!\p{L})`;
const total = String.raw`(?<!\p{L})(?:total|gesamt\p{L}*|summe|endbetrag|rechnungsbetrag|zu zahlen|amount due|to pay)`;

export const priceRules: PriceRules = {
  price: String.raw`(?:${currency})\s?\d|\d(?:[.,]-)?\s?(?:${currency})`,
  total,
  sums: String.raw`${total}|subtotal|zwischensumme|(?<!\p{L})(?:shipping|versand|delivery|lieferung|tax|mwst|ust|vat|steuer|discount|rabatt|fee|gebühr|items?|artikel|warenwert|produkte?)`,
};
