/** How the numbers of payment cards begin, by issuer, and how long they are. Library cards and serial numbers begin otherwise. */
export const cardNumber =
  /^(?:4\d{15}(?:\d{3})?|(?:5[0-8]|6\d|81|82)\d{10,17}|2[2-7]\d{14}|3[47]\d{13}|35\d{14,17}|3[0689]\d{12,17}|9792\d{12})$/;
const iban = /^([A-Z]{2}\d{2})([A-Z\d]{11,30})$/;

/** Of a card or an account: their check digits tell, whatever a field is called. */
export function isPaymentNumber(written: string): boolean {
  const plain = written.replace(/[\s.-]/g, '').toUpperCase();
  if (cardNumber.test(plain)) return passesLuhn(plain);
  const [, head, account] = iban.exec(plain) ?? [];
  if (!head) return false;
  const digits = `${account}${head}`.replace(/[A-Z]/g, (letter) => String(Number.parseInt(letter, 36)));
  return BigInt(digits) % 97n === 1n;
}

/** Runs in pages too. */
export function passesLuhn(digits: string): boolean {
  const fromRight = Array.from(digits, Number).reverse();
  const weighted = fromRight.map((digit, place) => (place % 2 === 0 ? digit : digit * 2 - (digit > 4 ? 9 : 0)));
  return weighted.reduce((sum, value) => sum + value, 0) % 10 === 0;
}
