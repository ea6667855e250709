// The nine digits that a person types to join a company. The last checks the others.
export const pairCodeDigits = 9;

export function luhnDigit(digits: string): number {
  const sum = [...digits].reverse().reduce((total, digit, index) => {
    const value = Number(digit) * (index % 2 === 0 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return (10 - (sum % 10)) % 10;
}

export function isNineDigitCode(text: unknown): text is string {
  return typeof text === 'string' && /^\d{9}$/.test(text) && luhnDigit(text.slice(0, -1)) === Number(text.at(-1));
}

/** What a person typed, or a pairing link. Fails with what is wrong. */
export function readPairCode(text: string): string {
  const typed = /\/pair\/?#/.test(text) ? text.slice(text.lastIndexOf('#') + 1) : text;
  const code = typed.replace(/[\s-]/g, '');
  if (!/^\d+$/.test(code)) throw new Error('Enter the 9-digit Company ID or My ID.');
  if (code.length !== pairCodeDigits) throw new Error('A code has 9 digits.');
  if (!isNineDigitCode(code)) throw new Error('This code has a typo. Check the digits.');
  return code;
}

/** "482 913 076" */
export function groupDigits(code: string): string {
  return code.replace(/\D/g, '').replace(/(\d{3})(?=\d)/g, '$1 ');
}
