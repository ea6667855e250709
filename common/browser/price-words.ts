/** The sources of patterns for what a page says of money. They are used without regard to case, and in web pages too. */
export interface PriceRules {
  currency: string;
  price: string;
  total: string;
  /** Lines of a bill that are no article. */
  sums: string;
}

/** Words that no other language has beside a number, and signs. */
const codes =
  'eur|euros?|dollars?|usd|gbp|chf|jpy|cny|rmb|krw|inr|sek|nok|dkk|kr|isk|pln|zł|czk|kč|huf|ron|lei|bgn|лв|rub|руб|uah|грн|tl|ils|aed|zar|brl|mxn|cad|aud|nzd|sgd|hkd|thb|btc|eth|usdt|usdc';
const currency = String.raw`[\p{Sc}元円원]|(?<!\p{L})(?:${codes}|rs\.)(?!\p{L})`;
const total = String.raw`(?:(?<!\p{L})(?:total|gesamt\p{L}*|summe|endbetrag|rechnungsbetrag|zu zahlen|amount due|to pay|montant|à payer|importe|importo|totaal|razem|suma|do zapłaty|celkem|summa|att betala|i alt|yhteensä|összesen|toplam|итого|к оплате|σύνολο)|合計|合计|总计|합계)`;

export const priceRules: PriceRules = {
  currency,
  price: String.raw`(?:${currency})\s?\d|\d(?:[.,]-)?\s?(?:${currency})|${total}:?\s?\d[\d.,]*[.,]\d\d(?!\d)`,
  total,
  sums: String.raw`${total}|subtotal|zwischensumme|(?<!\p{L})(?:shipping|versand|delivery|lieferung|tax|mwst|ust|vat|steuer|discount|rabatt|fee|gebühr|items?|artikel|warenwert|produkte?)`,
};
