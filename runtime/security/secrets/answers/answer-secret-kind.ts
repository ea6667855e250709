import { attempt } from '../../../../common/attempt.ts';
import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import { type FieldKind, maxFieldChars } from '../../../../common/records/secret.ts';
import { isPaymentNumber } from '../../../../common/secrets/payment-numbers.ts';
import type { SecretField } from '../../form-secrets.ts';
import { parseTotpKey } from '../totp/totp-key.ts';

type Named = Pick<SecretField, 'name' | 'label'>;

const setupWords = /setup.?key|two.?factor|authenticator|2fa|mfa|otp/i;
const codeWord = /(?<!qr[ -]?)code/i;
/** A number, a code or a date, as they are asked for together with a card. */
const shortOfCard = /^[\d\s./-]{3,}$/;
const setupLink = /^\s*otpauth:\/\/totp\//i;

interface Answer {
  field: Named;
  value: string;
}

/** What a value of a form is: a card by its check digits, and by the card beside it; else by the words that ask for it. */
export function answerSecretKind({ field, value }: Answer, form: readonly Answer[]): FieldKind {
  const words = wordsOf(field);
  if (setupLink.test(value) || (speaksOfSetup(words) && attempt(() => parseTotpKey(value)))) return 'totp';
  if (isPaymentNumber(value) || (shortOfCard.test(value) && form.some(isOfCard))) return 'card';
  if (/api.?key/i.test(words)) return 'api_key';
  return /token/i.test(words) ? 'token' : 'password';
}

/** A mistyped setup key is refused while the person still has it before them. A one-time code in its place passes. */
export function checkAnswerValue(field: Named, value: unknown): string {
  if (typeof value !== 'string' || value.length > maxFieldChars) {
    throwBadRequest(`"${field.label}" must be text of at most 4096 characters.`);
  }
  if (!(isSetupKeyField(field) || setupLink.test(value)) || /^\d{6,8}$/.test(value.replace(/\s/g, ''))) return value;
  try {
    parseTotpKey(value);
    return value;
  } catch (error) {
    return throwBadRequest(`"${field.label}": ${errorText(error)}`);
  }
}

function isOfCard({ field, value }: Answer): boolean {
  return (
    isPaymentNumber(value) || (/^\s*\d{3,4}\s*$/.test(value) && /(?<!\p{L})c[vs][vc]2?(?!\p{L})/iu.test(wordsOf(field)))
  );
}

function isSetupKeyField(field: Named): boolean {
  return speaksOfSetup(wordsOf(field)) && /key|secret|seed|setup|ur[il]|link/i.test(wordsOf(field));
}

function speaksOfSetup(words: string): boolean {
  return setupWords.test(words) && !codeWord.test(words);
}

function wordsOf({ name, label }: Named): string {
  return `${name} ${label}`;
}
