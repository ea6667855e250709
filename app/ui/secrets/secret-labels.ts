import type { FieldKind } from '../../../common/records/secret.ts';

const kindLabels = new Map(
  Object.entries({
    api_key: 'API key',
    token: 'Token',
    password: 'Password',
    note: 'Secure note',
    login: 'Login',
    card: 'Payment card',
    other: 'Group',
    totp: '2FA setup key',
    text: 'Text',
    'input-sequence': 'Input recording',
  }),
);

const fieldLabels = new Map(
  Object.entries({
    username: 'Username',
    password: 'Password',
    totp: '2FA setup key',
    number: 'Card number',
    expiry: 'Expiry (MM/YY)',
    cvc: 'CVC',
    holder: 'Cardholder',
  }),
);

export function secretKindLabel(kind: string): string {
  return kindLabels.get(kind) ?? kind;
}

export function fieldLabel(field: string): string {
  return fieldLabels.get(field) ?? field;
}

export const secretKindOptions = (['api_key', 'token', 'password', 'note', 'login', 'card', 'other'] as const).map(
  (value) => ({ value, label: value === 'other' ? 'Several fields' : secretKindLabel(value) }),
);

export const fieldKindOptions: { value: FieldKind; label: string }[] = [
  { value: 'password', label: 'Password' },
  { value: 'text', label: 'Text (not secret)' },
  { value: 'totp', label: '2FA setup key' },
  { value: 'card', label: 'Card detail' },
  { value: 'api_key', label: 'API key' },
  { value: 'token', label: 'Token' },
  { value: 'note', label: 'Secure note' },
];
