// The nine digits that a person types to join a company. The last checks the others.
export const pairCodeDigits = 9;
/** More digits that may follow, which the company's page shows while many ask: they keep a place for the new device. */
export const placeDigits = 6;
const linkedPlace = /\?(\d{6})\/pair\/?#/;

export interface TypedCode {
  code: string;
  place?: string;
}

/** The typed code names the company, or one of its people. */
export type CodeMeaning = { kind: 'company' } | { kind: 'personal'; user: number };

/** As both devices sign it. */
export function meaningKey(meaning: CodeMeaning): string {
  return meaning.kind === 'company' ? 'company' : `personal:${meaning.user}`;
}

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
export function readPairCode(text: string): TypedCode {
  const typed = /\/pair\/?#/.test(text) ? text.slice(text.lastIndexOf('#') + 1) : text;
  const digits = typed.replace(/[\s-]/g, '') + (linkedPlace.exec(text)?.[1] ?? '');
  const [code, place] = [digits.slice(0, pairCodeDigits), digits.slice(pairCodeDigits)];
  if (!/^\d+$/.test(digits)) throw new Error('Enter the 9-digit Company ID or My ID.');
  if (code.length !== pairCodeDigits || ![0, placeDigits].includes(place.length))
    throw new Error('A code has 9 digits.');
  if (!isNineDigitCode(code)) throw new Error('This code has a typo. Check the digits.');
  return place ? { code, place } : { code };
}

/** Older apps want the nine digits after the last "#" and nothing else there. */
export function pairLink(address: string, { code, place }: TypedCode): string {
  return `${address}/pair/${place ? `?${place}/pair/` : ''}#${code}`;
}

/** "482 913 076" */
export function groupDigits(code: string): string {
  return code.replace(/\D/g, '').replace(/(\d{3})(?=\d)/g, '$1 ');
}
