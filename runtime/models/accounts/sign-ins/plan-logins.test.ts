import { expect, test, vi } from 'vitest';
import type { Account } from '../../../../common/records/account.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { followConnections } from '../../../connectors/stopped/follow-connections.test-support.ts';
import type { Engine } from '../../../engines/contract/engine.ts';
import { EngineRegistry } from '../../../engines/engine-registry.ts';
import { anAccount } from '../account.test-support.ts';
import { loginKey } from '../detection/login-keys.ts';
import type { CliAccounts } from './homes/cli-accounts.ts';

const login = (id: string, fields: Partial<Account> = {}) =>
  anAccount({ id, provider: 'codex', auth: 'cli', email: 'sam@example.com', home: `/logins/${id}`, ...fields });

async function withHomes(homes: Partial<CliAccounts>) {
  const services = await testServices();
  Object.assign(services.accounts.signIns.homes, homes);
  return services;
}

test('twins become the older shared account with the newer login; those of two owners stay apart', async () => {
  const held = ({ home = '' }) => ({ who: home.endsWith('other') ? 'two' : 'one', at: home.endsWith('newer') ? 2 : 1 });
  const { accounts, settings } = await withHomes({ held });
  accounts.save(login('local', { thisPcOnly: true, createdAt: 0 }));
  accounts.save(login('older', { createdAt: 1, email: ' Sam@example.com' }));
  accounts.save(login('newer', { createdAt: 2 }));
  accounts.save(login('other', { createdAt: 3 }));
  expect(accounts.list().map(({ id, home }) => `${id} ${home}`)).toEqual([
    'older /logins/newer',
    'other /logins/other',
  ]);
  expect(settings.get().preferences?.declinedLogins ?? []).toEqual([]);

  await accounts.remove('other');
  expect(settings.get().preferences?.declinedLogins).toEqual([loginKey('codex', 'sam@example.com', 'two')]);
});

test('a plan that was in use stays in use, whichever of its accounts had been switched off', async () => {
  const held = ({ home = '' }) => ({ who: 'one', at: home.endsWith('newer') ? 2 : 1 });
  const { accounts } = await withHomes({ held });
  for (const [on, newer] of [
    [true, false],
    [false, true],
  ]) {
    accounts.save(login('older', { createdAt: 1, enabled: on, state: on ? 'ok' : 'disabled' }));
    accounts.save(login('newer', { createdAt: 2, enabled: newer, state: newer ? 'ok' : 'disabled' }));
    expect(accounts.list()).toMatchObject([{ id: 'older', enabled: true, state: newer ? 'ok' : 'unknown' }]);
  }
});

test("a lapsed login first takes the PC's newer one and is checked again; only then is the person asked", async () => {
  const services = await withHomes({ retake: vi.fn().mockReturnValueOnce(true) });
  const checkAccount = vi.fn(async () => ({ state: 'needs_login' }));
  services.engines = new EngineRegistry({ codex: () => ({ checkAccount, dispose() {} }) as unknown as Engine });
  const notices: string[] = [];
  services.bus.on('notify', ({ title }) => notices.push(title));
  const { id } = services.accounts.save(login('mine'));
  followConnections(services);

  services.accounts.monitor.checkOnce(id);
  await expect.poll(() => notices).toEqual(['Tamsel: Sign in to Work again']);
  expect(checkAccount).toHaveBeenCalledTimes(2);
  expect(services.accounts.require(id).state).toBe('needs_login');
});
