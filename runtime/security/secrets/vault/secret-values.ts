import { attempt } from '../../../../common/attempt.ts';
import { throwBadRequest } from '../../../../common/errors.ts';
import type { SecretKind } from '../../../../common/records/secret.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { inputRecordingHint, parseInputRecording } from '../input-recording.ts';
import type { Redactor } from '../masking/redactor.ts';
import { parseTotpKey, readTotpStored, type TotpParams, totpStoredText } from '../totp/totp-key.ts';

export interface PreparedValue {
  /** What is encrypted. */
  stored: string;
  /** What lists show of it. */
  hint?: string;
}

export function prepareValue(kind: SecretKind, value: string, field?: string): PreparedValue {
  switch (kind) {
    case 'totp': {
      const params = parseTotpKey(value);
      return { stored: totpStoredText(params), hint: totpHint(params) };
    }
    case 'input-sequence': {
      const recording =
        attempt(() => parseInputRecording(value)) ??
        throwBadRequest(
          'An input recording is made on the device (phone.record_input / computer.record_input), not typed.',
        );
      return { stored: value, hint: inputRecordingHint(recording) };
    }
    case 'card':
      return { stored: value, hint: field === undefined || field === 'number' ? cardHint(value) : undefined };
    case 'text':
      return { stored: value, hint: textHint(value) };
    default:
      kind satisfies 'api_key' | 'token' | 'password' | 'note';
      return { stored: value };
  }
}

/** A text field, such as a user name, stays readable; of a setup key the key is masked, not the form it is stored in. */
export function registerValue(redactor: Redactor, id: string, kind: SecretKind, stored: string | undefined): void {
  const key = kind === 'totp' ? attempt(() => readTotpStored(stored ?? '')) : undefined;
  if (key) redactor.setSetupKey(id, key.base32);
  else redactor.set(id, kind === 'text' || kind === 'totp' ? undefined : stored);
}

export function textHint(value: string): string | undefined {
  return brief(value, 60) || undefined;
}

function totpHint({ digits, period, algorithm }: TotpParams): string {
  return `${digits} digits · ${period} s${algorithm === 'SHA1' ? '' : ` · ${algorithm}`}`;
}

/** None for a security code or a PIN, whose last four digits are all of it. */
function cardHint(value: string): string | undefined {
  const digits = value.replace(/\D/g, '');
  return digits.length > 4 ? `•••• ${digits.slice(-4)}` : undefined;
}
