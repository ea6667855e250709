import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import { type TestPc, twoPcs } from '../two-pcs.test-support.ts';
import { removeLeavingAccounts } from './remove-synced-account.ts';

const email = 'sam@example.com';

/** Sam signs in to an organisation, and the account is checked. */
function connect({ accounts, paths }: TestPc, who: string, id = `acc_${who}`) {
  const home = join(paths.accounts, 'codex', id);
  const id_token = `x.${Buffer.from(JSON.stringify({ email })).toString('base64url')}.x`;
  const tokens = { id_token, account_id: who, refresh_token: `${who}-of-${id}` };
  writeFileAtomic(join(home, 'auth.json'), JSON.stringify({ tokens, last_refresh: '2026-01-01T00:00:00Z' }));
  return accounts.save({ ...accounts.blank('codex', { auth: 'cli', state: 'ok' }), id, home, email, who });
}

const tokens = ({ accounts }: TestPc) =>
  accounts.list().map(({ id, home = '' }) => {
    const file = join(home, 'auth.json');
    return [id, existsSync(file) && JSON.parse(readFileSync(file, 'utf8')).tokens.refresh_token];
  });

test('two organisations under one address keep their accounts and logins on each PC', async () => {
  const { home, laptop, meet } = await twoPcs((home, laptop) => {
    connect(home, 'bakery');
    connect(home, 'choir');
    // On the laptop, another company has signed in to one of them.
    connect(laptop, 'choir', 'acc_elsewhere');
    laptop.db.run('DELETE FROM accounts');
  });
  await meet();
  await meet();
  expect(tokens(laptop)).toEqual([
    ['acc_bakery', 'bakery-of-acc_bakery'],
    ['acc_choir', 'choir-of-acc_elsewhere'],
  ]);
  expect(home.accounts.list()).toHaveLength(2);
});

test('of two PCs that had one login each, neither gets a second account for it', async () => {
  const { home, laptop, meet } = await twoPcs((home, laptop) => {
    connect(home, 'bakery');
    connect(laptop, 'bakery', 'acc_own');
    connect(laptop, 'choir');
  });
  await meet();
  expect(home.accounts.list().map(({ id }) => id)).toEqual(['acc_bakery', 'acc_choir']);
  expect(laptop.accounts.list().map(({ id }) => id)).toEqual(['acc_own', 'acc_choir']);
});

test('a plan that another company on the PC has signed out still comes to this one', async () => {
  const { laptop, meet } = await twoPcs((home, laptop) => {
    connect(home, 'bakery');
    laptop.accounts.signIns.homes.markSignedOut(connect(laptop, 'bakery', 'acc_elsewhere'));
    laptop.db.run('DELETE FROM accounts');
  });
  await meet();
  expect(tokens(laptop)).toEqual([['acc_bakery', 'bakery-of-acc_bakery']]);
});

test('a plan that was removed and connected again still goes to the other PC', async () => {
  const { laptop, meet } = await twoPcs(async (home) => {
    connect(home, 'bakery', 'acc_former');
    await home.accounts.remove('acc_former');
    home.engines.get('codex').checkAccount = async () => ({ state: 'ok', email });
    home.accounts.save({ ...connect(home, 'bakery'), state: 'needs_login' });
    await home.accounts.checkNow('acc_bakery');
  });
  await meet();
  expect(tokens(laptop)).toEqual([['acc_bakery', 'bakery-of-acc_bakery']]);
});

test('a plan that was removed on another PC goes here, too, when the app ends before it has', async () => {
  const { home, laptop, meet } = await twoPcs((home) => connect(home, 'bakery'));
  await meet();
  const ended = vi.spyOn(laptop.accounts, 'remove').mockReturnValue(new Promise(() => {}));
  await home.accounts.remove('acc_bakery');
  await meet();
  expect(tokens(laptop)).toHaveLength(1);
  ended.mockRestore();
  await removeLeavingAccounts(laptop);
  expect(laptop.accounts.list()).toEqual([]);
  expect(existsSync(join(laptop.paths.accounts, 'codex/acc_bakery/auth.json'))).toBe(false);
});
