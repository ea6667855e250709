import { existsSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { writeFileAtomic } from '../../../../../machine/files/write-file-atomic.ts';
import { testServices } from '../../../../../tests/support/test-services.ts';
import { AccountsService } from '../../accounts-service.ts';
import { writeHomeLogin } from './home-login.ts';

function codexLogin(home: string, day: number, who?: string, email = 'sam@example.com') {
  const id_token = `x.${Buffer.from(JSON.stringify({ email })).toString('base64url')}.x`;
  const login = who ? { tokens: { id_token, account_id: who } } : { OPENAI_API_KEY: 'made-up' };
  writeFileAtomic(join(home, 'auth.json'), JSON.stringify({ ...login, last_refresh: `2026-01-0${day}T00:00:00Z` }));
}

test("the PC's Codex login joins its owner's home, and only a newer login of that owner follows it", async () => {
  const { accounts, outside, paths } = await testServices();
  const { homes } = accounts.signIns;
  const own = join(outside.home, '.codex');
  for (const who of ['another', 'one']) {
    codexLogin(join(paths.accounts, 'codex', who), 1, who);
    writeHomeLogin(join(paths.accounts, 'codex', who), { email: ' Sam@example.com' });
  }
  codexLogin(own, 2, 'one');
  const account = accounts.save(homes.found(accounts.blank('codex', { auth: 'cli' })));
  expect(account.home).toBe(join(paths.accounts, 'codex', 'one'));
  expect(homes.held(account).at).toBe(Date.parse('2026-01-02'));
  expect(statSync(join(account.home ?? '', 'auth.json')).mode & 0o777).toBe(0o600);

  const retakes = (day: number, who?: string, email?: string) => {
    codexLogin(own, day, who, email);
    return homes.retake(account);
  };
  expect([retakes(2, 'one'), retakes(3, 'two'), retakes(3), retakes(3, 'one', 'kim@example.com')]).not.toContain(true);
  expect(retakes(3, 'one')).toBe(true);

  // Its file is gone, and somebody else is signed in on the PC.
  rmSync(join(account.home ?? '', 'auth.json'));
  accounts.save({ ...account, email: 'sam@example.com', who: 'one' });
  codexLogin(own, 4, 'two');
  expect(homes.retake(accounts.require(account.id))).toBe(false);

  homes.markSignedOut(account);
  expect(homes.shared().map(({ id, signedIn }) => `${id} ${signedIn}`)).toEqual(['another true', 'one false']);
});

test("the PC's Codex login does not sign in again what another company has signed out", async () => {
  const { accounts, outside, paths } = await testServices();
  const { homes } = accounts.signIns;
  const home = join(paths.accounts, 'codex', 'elsewhere');
  codexLogin(home, 1, 'one');
  homes.markSignedOut({ ...accounts.blank('codex'), home });
  codexLogin(join(outside.home, '.codex'), 2, 'one');
  expect(homes.found(accounts.blank('codex', { auth: 'cli' })).home).not.toBe(home);
  expect(homes.held({ provider: 'codex', home }).at).toBe(Date.parse('2026-01-01'));
});

test('a company that was brought here from another PC can sign in here', async () => {
  const services = await testServices();
  const { accounts, paths } = services;
  const moved = (id: string) =>
    accounts.save({ ...accounts.blank('codex', { auth: 'cli' }), id, home: `/Users/sam/old/accounts/codex/${id}` });
  const ids = ['came-along', 'stayed-there'];
  for (const id of ids) moved(id);
  codexLogin(join(paths.accounts, 'codex', 'came-along'), 1, 'one');
  const opened = new AccountsService(services, false);
  onTestFinished(() => opened.dispose());
  expect(ids.map((id) => [opened.require(id).home, opened.signIns.homes.held(opened.require(id)).who])).toEqual([
    [join(paths.accounts, 'codex', 'came-along'), 'one'],
    [join(paths.accounts, 'codex', 'stayed-there'), undefined],
  ]);
  expect(existsSync(join(paths.accounts, 'codex', 'stayed-there'))).toBe(true);
});

test('a signed-out login stays apart from the one that another organisation has under the same address', async () => {
  const { accounts, paths } = await testServices();
  const [first, second] = ['one', 'two'].map((who, createdAt) => {
    const home = join(paths.accounts, 'codex', who);
    codexLogin(home, 1, who);
    return accounts.save({
      ...accounts.blank('codex', { auth: 'cli' }),
      createdAt,
      home,
      email: 'sam@example.com',
      who,
    });
  });
  rmSync(join(second?.home ?? '', 'auth.json'));
  accounts.signIns.homes.markSignedOut(accounts.require(second?.id ?? ''));
  accounts.save({ ...accounts.require(second?.id ?? ''), state: 'needs_login' });
  expect(accounts.list().map(({ id }) => id)).toEqual([first?.id, second?.id]);

  codexLogin(second?.home ?? '', 2, 'one');
  accounts.save({ ...accounts.require(second?.id ?? ''), state: 'ok' });
  expect(accounts.list()).toMatchObject([{ id: first?.id, home: second?.home }]);
});
