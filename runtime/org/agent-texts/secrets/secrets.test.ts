import { expect, test } from 'vitest';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { SecretVault } from '../../../security/secrets/secret-vault.ts';
import { matchSecrets, namedSecrets } from './match-secrets.ts';
import { secretEntries } from './secret-entries.ts';
import { namedSecretLines, openedDescriptionChars, secretLine } from './secret-lines.ts';

const owners = { runId: undefined };

async function withVault(more: Partial<SecretVault> = {}) {
  const services = await testServices();
  const { secrets, clock } = services;
  const save = (id: string, label: string, kind: string, facts = {}) =>
    secrets.save({ id, label, kind, value: `value-of-${id}`, route: 'notes', ...facts });
  const use = async (id: string, times: number) => {
    clock.advance(1);
    for (let count = 0; count < times; count++) await secrets.use(id, 'system');
  };
  await save('sec_k7f2', 'Invoice portal', 'token', {
    tags: ['tax', 'office'],
    description: `hunter2000\n${'d'.repeat(300)}`,
  });
  await save('sec_mail-work', 'Post', 'password');
  await save('sec_mail-home', 'Post', 'password');
  await save('sec_q', 'X', 'token', { description: 'Posting to the shop', value: 'hunter2000' });
  const fields = ['password', 'recovery', 'username'].map((field) => ({
    id: `sec_${field}`,
    field,
    kind: 'password',
    value: 'x',
  }));
  await secrets.saveGroup({
    id: 'sgr_bank',
    label: 'Bank',
    kind: 'login',
    route: 'money',
    source: 'login.bank.example',
    fields,
  });
  await use('sec_mail-work', 2);
  await use('sec_mail-home', 2);
  await use('sec_q', 9);
  await use('sec_password', 1);
  Object.assign(secrets, more);
  return services;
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
  const found = (text: string) => matchSecrets(services, owners, text).map(({ entry }) => entry.id);
  expect(cases.map(([text]) => found(text))).toEqual(cases.map(([, ids]) => ids));
  expect(matchSecrets(services, owners, 'work mail ("secret://SEC_recovery").')[0]).toMatchObject({
    entry: { id: 'sgr_bank' },
    exact: true,
  });
  expect(matchSecrets(services, owners, 'bank.example')[0]).toMatchObject({ held: 1, named: false });
  expect(namedSecrets(services, owners, 'post').map(({ entry }) => entry.id)).toEqual([
    'sec_mail-home',
    'sec_mail-work',
  ]);
  expect(namedSecrets(services, owners, 'post bank tax', 2)).toHaveLength(2);

  for (let count = 0; count < 2; count++) await services.secrets.use('sec_recovery', 'system');
  expect(found(' ').slice(0, 2)).toEqual(['sec_q', 'sgr_bank']);
});

test('lines show handles and what they are for, with known values masked', async () => {
  const services = await withVault();
  expect(namedSecretLines(services, owners, 'bank')).toEqual([
    '- sgr_bank "Bank" (route money) [saved from login.bank.example] fields: username secret://sec_username, password secret://sec_password, recovery secret://sec_recovery',
  ]);
  expect(namedSecretLines(services, owners, 'tax')).toEqual([
    `- secret://sec_k7f2 "Invoice portal" (route notes) – secret://sec_q ${'d'.repeat(224)}… [tags: tax; office]`,
  ]);
  expect(secretLine(secretEntries(services)[0]!, undefined, openedDescriptionChars)).toContain('d'.repeat(300));
});

test('a vault that fails gives less, and never an unmasked line', async () => {
  const services = await withVault({ groups: fail });
  const { length } = secretEntries(services);
  Reflect.deleteProperty(services.secrets, 'groups');
  expect([length, secretEntries(services).length]).toEqual([4, 5]);
  expect(namedSecretLines(await withVault({ redact: fail }), owners, 'tax')).toEqual([]);
  expect(matchSecrets(await testServices(), owners, 'tax')).toEqual([]);
});
