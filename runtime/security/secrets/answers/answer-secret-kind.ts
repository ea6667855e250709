import { attempt } from '../../../../common/attempt.ts';
import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import { type FieldKind, maxFieldChars } from '../../../../common/records/secret.ts';
import type { SecretField } from '../../form-secrets.ts';
import { parseTotpKey } from '../totp/totp-key.ts';

type Named = Pick<SecretField, 'name' | 'label'>;

const setupWords = /setup.?key|two.?factor|authenticator|2fa|mfa|otp/i;
const codeWord = /(?<!qr[ -]?)code/i;
const setupLink = /^\s*otpauth:\/\/totp\//i;

/** What a value is, going by the words that ask for it. */
export function answerSecretKind(field: Named, value: string): FieldKind {
  const words = wordsOf(field);
  if (setupLink.test(value) || (speaksOfSetup(words) && attempt(() => parseTotpKey(value)))) return 'totp';
  if (/card|karte|iban|cv[cv]/i.test(words)) return 'card';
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

function isSetupKeyField(field: Named): boolean {
  return speaksOfSetup(wordsOf(field)) && /key|secret|seed|setup|ur[il]|link/i.test(wordsOf(field));
}

function speaksOfSetup(words: string): boolean {
  return setupWords.test(words) && !codeWord.test(words);
}

function wordsOf({ name, label }: Named): string {
  return `${name} ${label}`;
}
