import { expect, test } from 'vitest';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { SecretFacts, SecretInfo, SecretVault } from '../../../security/secret-vault.ts';
import { matchSecrets, namedSecrets } from './match-secrets.ts';
import { secretEntries } from './secret-entries.ts';
import { namedSecretLines, openedDescriptionChars, secretLine } from './secret-lines.ts';

const bankField = (field: string): SecretInfo => ({
  id: `sec_${field}`,
  label: field,
  kind: 'password',
  group: { id: 'sgr_bank' },
  field,
});
const bank: SecretFacts = {
  id: 'sgr_bank',
  label: 'Bank',
  kind: 'login',
  route: 'money',
  source: 'login.bank.example',
  uses: 1,
};
const secrets: SecretInfo[] = [
  {
    id: 'sec_k7f2',
    label: 'Invoice portal',
    kind: 'token',
    tags: ['tax', 'office'],
    description: `hunter2\n${'d'.repeat(300)}`,
  },
  { id: 'sec_mail-work', label: 'Post', kind: 'password', uses: 2, lastUsedAt: 1 },
  { id: 'sec_mail-home', label: 'Post', kind: 'password', uses: 2, lastUsedAt: 5 },
  { id: 'sec_q', label: 'X', kind: 'token', description: 'Posting to the shop', uses: 9 },
  ...['password', 'recovery', 'username'].map(bankField),
];

function withVault(more: Partial<SecretVault> = {}) {
  const redact = (text: string) => text.replaceAll('hunter2', '•••');
  return testServices({ secrets: { list: () => secrets, groups: () => [bank], redact, ...more } });
}

function fail(): never {
  throw new Error('locked');
}

test('finds entries by id, word, counterpart and address, the best and most used first', async () => {
  const services = await withVault();
  const cases: [string, string[]][] = [
    [' ', ['sec_q', 'sec_mail-home', 'sec_mail-work', 'sgr_bank', 'sec_k7f2']],
    ['the', []],
    ['weather', []],
    ['work mail', ['sec_mail-work', 'sec_mail-home']],
    ['Rechnungen', ['sec_k7f2']],
    ['open (login.bank.example).', ['sgr_bank']],
    ['x', ['sec_q']],
  ];
  const found = (text: string) => matchSecrets(services, text).map(({ entry }) => entry.id);
  expect(cases.map(([text]) => found(text))).toEqual(cases.map(([, ids]) => ids));
  expect(matchSecrets(services, 'work mail ("secret://SEC_recovery").')[0]).toMatchObject({
    entry: { id: 'sgr_bank' },
    exact: true,
  });
  expect(matchSecrets(services, 'bank.example')[0]).toMatchObject({ held: 1, named: false });
  expect(namedSecrets(services, 'post').map(({ entry }) => entry.id)).toEqual(['sec_mail-home', 'sec_mail-work']);
  expect(namedSecrets(services, 'post bank tax', 2)).toHaveLength(2);
});

test('lines show handles and what they are for, with known values masked', async () => {
  const services = await withVault();
  expect(namedSecretLines(services, 'bank')).toEqual([
    '- sgr_bank "Bank" (route money) [saved from login.bank.example] fields: username secret://sec_username, password secret://sec_password, recovery secret://sec_recovery',
  ]);
  expect(namedSecretLines(services, 'tax')).toEqual([
    `- secret://sec_k7f2 "Invoice portal" (route notes) – ••• ${'d'.repeat(232)} [tags: tax; office]`,
  ]);
  expect(secretLine(secretEntries(services)[0]!, undefined, openedDescriptionChars)).toContain('d'.repeat(300));
});

test('a vault that fails or is missing gives less, and never an unmasked line', async () => {
  expect(secretEntries(await withVault({ groups: fail }))).toHaveLength(4);
  expect(namedSecretLines(await withVault({ redact: fail }), 'tax')).toEqual([]);
  expect(matchSecrets(await testServices(), 'tax')).toEqual([]);
});
