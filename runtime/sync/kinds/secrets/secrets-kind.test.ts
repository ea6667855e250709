import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { companyRoomId, systemId } from '../../../../common/ids.ts';
import { insertRows } from '../../../../tests/support/insert-rows.ts';
import { watchKey } from '../../../models/accounts/keys/watch-key.ts';
import { Yes } from '../../../security/gate/yes.ts';
import { allowLogin, isLoginAllowed } from '../../../security/lasting-grants/lasting-grants.ts';
import { loginPass } from '../../../security/secrets/login-pass.ts';
import { type TestPc, twoPcs } from '../two-pcs.test-support.ts';

const plain = ({ secrets }: TestPc, id: string) => secrets.use(id, systemId);
const login = (label: string, password: string) => ({
  id: 'sgr_bank',
  label,
  kind: 'login',
  source: 'https://bank.example.com',
  fields: [
    { id: 'sec_user', field: 'username', kind: 'text', value: 'sam' },
    { id: 'sec_pass', field: 'password', kind: 'password', value: password },
  ],
});

/** Whether the words stand anywhere in the PC's data folder. */
function standsInClear({ paths, db }: TestPc, words: string[]): string[] {
  db.run('PRAGMA wal_checkpoint(TRUNCATE)');
  const files = readdirSync(paths.data, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const bytes = files.map((file) => readFileSync(join(file.parentPath, file.name)));
  return words.filter((word) => bytes.some((content) => content.includes(word)));
}

test('secrets reach the owner’s other PC with their values, which lie in the clear on neither', async () => {
  const { home, laptop, meet } = await twoPcs(async (home) => {
    await home.secrets.saveGroup(login('Bank', 'open-sesame-1'));
    await home.secrets.save({ id: 'sec_2fa', label: '2FA', kind: 'totp', value: 'JBSWY3DPEHPK3PXPJBSWY3DP' });
  });
  await home.secrets.save({ id: 'sec_key', label: 'Key', kind: 'api_key', value: 'key-of-gold-77' });
  expect(await meet()).toEqual([]);
  expect([await plain(laptop, 'sec_pass'), await plain(laptop, 'sec_key')]).toEqual([
    'open-sesame-1',
    'key-of-gold-77',
  ]);
  expect(await plain(laptop, 'sec_2fa')).toBe(await plain(home, 'sec_2fa'));
  expect(laptop.secrets.redact('It is open-sesame-1.')).toBe('It is secret://sec_pass.');

  await laptop.secrets.saveGroup({
    id: 'sgr_bank',
    fields: [{ field: 'password', kind: 'password', value: 'new-word-22' }],
  });
  laptop.secrets.remove('sec_key');
  await meet();
  expect([await plain(home, 'sec_pass'), home.secrets.find('sec_key')]).toEqual(['new-word-22', undefined]);
  const words = ['open-sesame-1', 'key-of-gold-77', 'new-word-22', 'JBSWY3DPEHPK3PXPJBSWY3DP'];
  for (const pc of [home, laptop]) {
    expect(standsInClear(pc, words)).toEqual([]);
    expect(JSON.stringify(pc.log.entries)).not.toMatch(new RegExp(words.join('|')));
  }
});

test('a key and a login that only get another name go on in use on the other PC', async () => {
  const { home, laptop, meet } = await twoPcs(async (home) => {
    await home.secrets.saveGroup(login('Bank', 'open-sesame-1'));
    await home.secrets.save({ id: 'sec_2fa', label: '2FA', kind: 'totp', value: 'JBSWY3DPEHPK3PXPJBSWY3DP' });
  });
  const { id: accountId } = await home.accounts.add({
    provider: 'openai',
    label: 'OpenAI',
    apiKey: 'sk-gold-0123456789',
  });
  await meet();
  const heard: string[] = [];
  watchKey(laptop, accountId, (how) => heard.push(how));
  const seals = () => laptop.secrets.store.oldestFirst().map(({ id, cipher }) => [id, cipher]);
  const before = seals();
  for (const { id, kind, group } of home.secrets.list()) {
    if (!group) await home.secrets.save({ id, label: `My ${id}`, kind });
  }
  await home.secrets.saveGroup({ id: 'sgr_bank', label: 'My bank' });
  await meet();
  expect(laptop.secrets.groups().map(({ label }) => label)).toEqual(['My bank']);
  expect(laptop.secrets.find('sec_2fa')?.row.label).toBe('My sec_2fa');
  expect([heard, seals()]).toEqual([[], before]);
});

test('two PCs that change one login while they are apart keep what both did', async () => {
  const { home, laptop, meet } = await twoPcs((home) => home.secrets.saveGroup(login('Bank', 'open-sesame-1')));
  await meet();
  const key = { field: 'totp', kind: 'totp', value: 'JBSWY3DPEHPK3PXPJBSWY3DP' };
  await laptop.secrets.saveGroup({ id: 'sgr_bank', fields: [key] });
  home.clock.advance(5000);
  const password = { field: 'password', kind: 'password', value: 'new-word-22' };
  await home.secrets.saveGroup({
    id: 'sgr_bank',
    label: 'My bank',
    fields: [password, { ...key, value: `A${key.value}` }],
  });
  await meet();
  for (const pc of [home, laptop]) {
    const fields = pc.secrets.list().map(({ field, group }) => `${group?.label}: ${field}`);
    expect(fields.sort()).toEqual(['My bank: password', 'My bank: totp', 'My bank: username']);
    expect(await plain(pc, 'sec_pass')).toBe('new-word-22');
  }
  await home.secrets.saveGroup({ id: 'sgr_bank', remove: ['sec_user'] });
  await meet();
  expect(laptop.secrets.find('sec_user')).toBeUndefined();
});

test('two secrets that had one id before the PCs met are both kept, and what was allowed for one is not for the other', async () => {
  const toGuests = ({ secrets }: TestPc) => loginPass(secrets.store.secret('sec_wifi')!, 'guests.example.org');
  const { home, laptop, meet } = await twoPcs(async (home, laptop) => {
    await home.secrets.save({ id: 'sec_wifi', label: 'Wifi', kind: 'password', value: 'office-wifi' });
    await laptop.secrets.save({ id: 'sec_wifi', label: 'Wifi', kind: 'password', value: 'train-wifi' });
    allowLogin(laptop, toGuests(laptop), 'place');
  });
  await meet();
  for (const pc of [home, laptop]) {
    const values = await Promise.all(pc.secrets.list().map(({ id }) => plain(pc, id)));
    expect(values.sort()).toEqual(['office-wifi', 'train-wifi']);
    expect(await plain(pc, 'sec_wifi')).toBe('office-wifi');
    expect(pc.secrets.list().map(({ label }) => label)).toEqual(['Wifi', `Wifi (${laptop.pcs.nameOf()})`]);
  }
  expect(isLoginAllowed(laptop, toGuests(laptop))).toBe(false);
});

test('two PCs that each save a secret or a key under one label while apart keep both', async () => {
  const { home, laptop, meet } = await twoPcs();
  await meet();
  for (const [pc, of] of [
    [home, 'office'],
    [laptop, 'train'],
  ] as const) {
    await pc.secrets.save({ label: 'Wifi', kind: 'password', value: `${of}-wifi-1` });
    await pc.accounts.add({ provider: 'openai', label: 'OpenAI', apiKey: `sk-${of}-0123456789` });
  }
  expect(await meet()).toEqual([]);
  for (const pc of [home, laptop]) {
    const values = await Promise.all(pc.secrets.list().map(({ id }) => plain(pc, id)));
    expect(values.sort()).toEqual(['office-wifi-1', 'sk-office-0123456789', 'sk-train-0123456789', 'train-wifi-1']);
    expect(new Set(pc.accounts.list().map(({ secretId }) => secretId)).size).toBe(2);
  }
});

test('a secret is protected on the other PC as it is here, and tokens of this PC’s own sign-ins stay', async () => {
  const { home, laptop, meet } = await twoPcs(async (home, laptop) => {
    laptop.settings.update({ security: { mode: 'secure' } });
    await home.secrets.save({ id: 'sec_iban', label: 'IBAN', kind: 'note', value: 'DE-1234-5678', route: 'payment' });
    await home.secrets.saveGroup(login('Bank', 'open-sesame-1'));
    await home.secrets.save({ id: 'sec_bot', label: 'Bot', kind: 'token', value: '123:bot-token' });
    insertRows(home.db, 'bridges', { id: 'br1', conversation_id: companyRoomId, secret_id: 'sec_bot' });
    await home.secrets.save({ id: 'sec_mail', label: 'Mail', kind: 'token', value: 'refresh-token' });
    home.kv.set('apps', 'oauth:mail', { secretId: 'sec_mail' }, 1);
  });
  await meet();
  expect(
    laptop.secrets
      .list()
      .map(({ id }) => id)
      .sort(),
  ).toEqual(['sec_iban', 'sec_pass', 'sec_user']);
  await expect(laptop.secrets.use('sec_iban', Yes.to('ag_1'))).rejects.toThrow('Secure mode');
  await expect(laptop.secrets.use('sec_pass', Yes.to('ag_1'), 'evil.example.org')).rejects.toThrow(
    'nobody allowed it there',
  );

  await home.secrets.save({ id: 'sec_iban', label: 'IBAN', kind: 'note', value: 'DE-1234-5678', route: 'notes' });
  await meet();
  await expect(laptop.secrets.use('sec_iban', Yes.to('ag_1'))).rejects.toThrow('Secure mode');
  expect(home.secrets.store.secret('sec_iban')?.route).toBe('notes');
});
