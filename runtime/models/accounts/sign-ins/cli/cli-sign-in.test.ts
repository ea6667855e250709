import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Account } from '../../../../../common/records/account.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';
import { ManualTimers } from '../../../../../tests/support/manual-timers.ts';
import { deviceCodeScript, standInPrograms } from '../../../../../tests/support/stand-in-programs.ts';
import { testServices } from '../../../../../tests/support/test-services.ts';
import type { Engine } from '../../../../engines/contract/engine.ts';
import { EngineRegistry } from '../../../../engines/engine-registry.ts';
import { startAccounts } from '../../start-accounts.ts';
import { CliSignIn } from './cli-sign-in.ts';

/** The engines of this company take an account for signed in once its home holds the file "in". */
async function company(scripts: Record<string, string>) {
  const PATH = standInPrograms(scripts);
  const services = await testServices({}, { PATH, OPENAI_API_KEY: 'made-up', ANTHROPIC_API_KEY: 'made-up' });
  const checkAccount = async ({ home = '' }: Account) =>
    existsSync(join(home, 'in')) ? { state: 'ok', email: 'sam@example.com' } : { state: 'needs_login' };
  const engine = () => ({ checkAccount, listModels: async () => [], dispose() {} }) as unknown as Engine;
  services.engines = new EngineRegistry({ codex: engine, claude: engine, acp: engine });
  const { accounts, bus, supervisor } = services;
  const timers = new ManualTimers(services.clock);
  accounts.signIns.cli = new CliSignIn(accounts, timers);
  const failures: string[] = [];
  bus.on('account.sign_in_failed', ({ message }) => failures.push(message));
  const add = (provider: 'codex' | 'claude' | 'kimi-cli', away = false) =>
    accounts.signIns.homes.add(provider, undefined, 'Plan', away);
  const signIns = () => supervisor.leases().filter(({ owner }) => owner.startsWith('login:'));
  return { accounts, timers, failures, add, signIns };
}

const wrote = ({ home = '' }: Account, name: string) => readFileSync(join(home, name), 'utf8');
const isRunning = (pid: string) =>
  /^\d+ \(.*\) [^Z]/.test(existsSync(`/proc/${pid}/stat`) ? readFileSync(`/proc/${pid}/stat`, 'utf8') : '');
const waitingCodex = `/bin/sleep 600 & echo "$$ $!" > "$CODEX_HOME/pids"; echo https://auth.openai.com/$$ >&2; wait`;

test('a device-code sign-in gives address and code, and its CLI gets no provider key', async () => {
  const { add } = await company({ codex: deviceCodeScript });
  const account = await add('codex', true);
  expect(account).toMatchObject({ signInUrl: 'https://auth.openai.com/codex/device', code: 'AB12-CD345' });
  expect(wrote(account, 'args')).toBe('login --device-auth\n');
  expect(wrote(account, 'env')).not.toContain('made-up');
});

test('asking again keeps the sign-in and restarts its time; the time-out ends all it started', async () => {
  const { accounts, add, timers, failures } = await company({ codex: waitingCodex });
  const [account, again] = await Promise.all([add('codex'), add('codex')]);
  expect(again).toEqual(account);
  await timers.pass(4 * minuteMs);
  expect(await accounts.login(account.id, { page: true })).toEqual({ started: true, url: account.signInUrl });
  await timers.pass(4 * minuteMs);
  expect((await accounts.login(account.id, { page: true })).url).toBe(account.signInUrl);
  expect(await accounts.login(account.id, { away: true })).toEqual({ started: true });

  await timers.pass(5 * minuteMs);
  await expect.poll(() => failures).toEqual(['Sign-in stopped after waiting 5 minutes.']);
  await expect.poll(() => wrote(account, 'pids').trim().split(' ').filter(isRunning)).toEqual([]);
});

test('removing the account ends its sign-in without a complaint; one that closes by itself is reported', async () => {
  const { accounts, add, failures, signIns } = await company({ codex: waitingCodex, claude: 'exit 1' });
  const account = await add('codex');
  await accounts.remove(account.id);
  expect([signIns(), wrote(account, 'pids').trim().split(' ').filter(isRunning)]).toEqual([[], []]);
  expect((await add('claude')).signInUrl).toBeUndefined();
  await expect.poll(() => failures).toEqual(['The sign-in closed before it finished.']);
});

test('a pasted code finishes the sign-in, and a sign-out leaves its mark until the next one', async () => {
  const { accounts, add } = await company({
    claude: `cd "$CLAUDE_CONFIG_DIR"; [ "$2" = logout ] && exec /bin/rm in
      echo "Visit https://claude.ai/oauth?a=1"; read -r code; echo "$code $BROWSER" > in`,
  });
  const account = await add('claude', true);
  expect(account).toMatchObject({ signInUrl: 'https://claude.ai/oauth?a=1', paste: true });
  expect(await accounts.loginCode(account.id, ' abc#1 ')).toEqual({ ok: true });
  expect(wrote(account, 'in')).toBe('abc#1 /usr/bin/true\n');
  await expect(accounts.loginCode(account.id, 'late')).rejects.toThrow('The sign-in ended – start it again.');

  await accounts.logout(account.id);
  expect([existsSync(join(account.home ?? '', 'in')), accounts.signOuts.byPerson(account)]).toEqual([false, true]);
  await accounts.login(account.id, { page: true, away: true });
  await accounts.loginCode(account.id, 'again');
  expect(accounts.signOuts.byPerson(account)).toBe(false);
});

test('a second sign-in to one plan leads to its account, and a sign-out leaves no login of it', async () => {
  const login = JSON.stringify({ tokens: { account_id: 'bakery' } });
  const { accounts, add, timers } = await company({
    codex: `cd "$CODEX_HOME"; [ "$1" = logout ] && exec /bin/rm -f auth.json in; echo '${login}' > auth.json; echo > in`,
  });
  const { id } = await add('codex');
  await expect.poll(() => accounts.require(id).state).toBe('ok');
  accounts.save({ ...accounts.require(id), state: 'needs_login' });
  await timers.pass(minuteMs);
  expect(await add('codex')).toMatchObject({ id, state: 'ok' });

  await accounts.remove(id);
  const again = await add('codex');
  await expect.poll(() => accounts.require(again.id).state).toBe('ok');
  const logins = () => accounts.signIns.homes.shared().filter(({ signedIn }) => signedIn);
  expect(logins()).toHaveLength(3);
  await accounts.logout(again.id);
  expect(logins()).toEqual([]);
});

test('an account that is being signed in becomes part of no other one until that has ended', async () => {
  const { accounts, add } = await company({ codex: waitingCodex });
  const { id } = await add('codex');
  const email = 'sam@example.com';
  accounts.save({ ...accounts.require(id), email });
  accounts.save({ ...accounts.blank('codex', { auth: 'cli', email }), home: '/logins/codex/other' });
  expect(accounts.list()).toHaveLength(2);
  await accounts.signIns.cli.cancel(id);
  await expect.poll(() => accounts.list()).toHaveLength(1);
});

test('a sign-in that the person finished after the app had ended counts at the next start', async () => {
  const { accounts, add } = await company({ codex: waitingCodex });
  const { id, home = '' } = await add('codex');
  await accounts.signIns.cli.cancel(id);
  await accounts.checkNow(id);
  writeFileSync(join(home, 'auth.json'), '{"tokens":{}}');
  writeFileSync(join(home, 'in'), '');
  await startAccounts(accounts.services);
  await expect.poll(() => accounts.require(id).state).toBe('ok');
});

test('a sign-out counts when the app ends before its program does', async () => {
  const { accounts, add } = await company({
    codex: '[ "$1" = logout ] && { /bin/rm "$CODEX_HOME/in"; exec /bin/sleep 600; }; echo > "$CODEX_HOME/in"',
  });
  const { id, home = '' } = await add('codex');
  await expect.poll(() => accounts.require(id).state).toBe('ok');
  accounts.logout(id).catch(() => {});
  await expect.poll(() => existsSync(join(home, 'in'))).toBe(false);
  expect(accounts.signIns.homes.isSignedOut(accounts.require(id))).toBe(true);
});

test('an account whose program did not sign out stays signed in', async () => {
  const { accounts, add } = await company({ codex: '[ "$1" = logout ] && exit 1; echo > "$CODEX_HOME/in"' });
  const { id } = await add('codex');
  await expect.poll(() => accounts.require(id).state).toBe('ok');
  await expect(accounts.logout(id)).rejects.toThrow('Codex did not sign out');
  expect([accounts.require(id).state, accounts.signOuts.byPerson(accounts.require(id))]).toEqual(['ok', false]);
});

test('an account that was signed out elsewhere is signed out here, whatever its program says', async () => {
  const { accounts, add } = await company({ codex: '[ "$1" = logout ] && exit 1; echo > "$CODEX_HOME/in"' });
  const { id, home = '' } = await add('codex');
  await expect.poll(() => accounts.require(id).state).toBe('ok');
  rmSync(join(home, 'in'));
  await accounts.logout(id);
  expect([accounts.require(id).state, accounts.signOuts.byPerson(accounts.require(id))]).toEqual(['needs_login', true]);
});

test('a sign-in in a terminal window is followed after its launcher ended', async () => {
  const { accounts, add, signIns, failures } = await company({
    xterm: 'shift 3; PATH=/usr/bin:/bin; "$@"',
    kimi: 'echo "$* $OPENAI_API_KEY" > "$KIMI_CODE_HOME/args"',
  });
  const account = await add('kimi-cli');
  await expect.poll(signIns).toEqual([]);
  await accounts.checkNow(account.id);
  expect(wrote(account, 'args')).toBe('login \n');
  writeFileSync(join(account.home ?? '', 'in'), '');
  await accounts.detect();
  expect([accounts.require(account.id).state, failures]).toEqual(['ok', []]);
});

test('a missing program or terminal fails the call', async () => {
  const { add } = await company({ kimi: '' });
  await expect(add('codex')).rejects.toThrow('Codex is not installed.');
  await expect(add('kimi-cli')).rejects.toThrow('No terminal app was found');
});
