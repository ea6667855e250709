import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Account } from '../../../../common/records/account.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { standInPrograms } from '../../../../tests/support/stand-in-programs.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { timeForRuns } from '../../../../tests/support/time-for-runs.ts';
import type { Engine } from '../../../engines/contract/engine.ts';
import { EngineRegistry } from '../../../engines/engine-registry.ts';
import type { Services } from '../../../services.ts';
import { AccountsService } from '../accounts-service.ts';

// For a long run: RUNS=500 FIRST_RUN=100 npm run play-long -- runtime/models/accounts/sign-ins/random-logins.test.ts
const [count, first] = [Number(process.env.RUNS ?? 3), Number(process.env.FIRST_RUN ?? 1)];

/** Signs in with what lies in "next", as the person would in the browser. */
const codex = `file="\${CODEX_HOME:-$HOME/.codex}/auth.json"; next="\${0%/*}/next"
case "$1 $2" in
  "login status") [ -f "$file" ] && echo "Logged in using ChatGPT" || { echo "Not logged in" >&2; exit 1; } ;;
  "logout "*) /bin/rm -f "$file" ;;
  "login "*) echo https://auth.openai.com/1; /bin/sleep 0.03; [ -f "$next" ] && /bin/cp "$next" "$file" ;;
  *) echo "codex-cli 1.2.3" ;;
esac`;
const people = { one: 'sam@x.example', two: 'sam@x.example', three: 'kim@x.example' };
type Who = keyof typeof people;

/** A company of this PC, whose companies share their logins. */
async function company(logins: string, PATH: string, outside?: Services['outside']) {
  const services = await testServices({}, { PATH });
  await services.accounts.dispose();
  services.paths.accounts = logins;
  if (outside) services.outside = outside;
  const checkAccount: Engine['checkAccount'] = async (account) => {
    const { at, email } = services.accounts.signIns.homes.held(account);
    return at > 0 ? { state: 'ok', plan: 'plus', email } : { state: 'needs_login' };
  };
  services.engines = new EngineRegistry({ codex: () => ({ checkAccount, dispose() {} }) as unknown as Engine });
  const open = () => {
    services.accounts = new AccountsService(services, false);
  };
  open();
  onTestFinished(() => services.accounts.dispose());
  const plans = () => services.accounts.list().filter(({ provider }) => provider === 'codex');
  return {
    services,
    plans,
    /** Whom the person signed in here, and neither signed out nor removed. */
    mine: new Set<string>(),
    async restart() {
      await services.accounts.dispose();
      open();
    },
    signIns: () => services.supervisor.leases().filter(({ owner }) => owner.startsWith('login:')),
    async check() {
      for (const { id } of plans()) await services.accounts.checkNow(id);
    },
  };
}

async function playLogins(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const pick = <Item>(from: readonly Item[]) => from[random(from.length)] as Item;
  const log: string[] = [];
  const trouble = (what: string) => `${what} – seed ${seed}:\n${log.join('\n')}`;
  const PATH = standInPrograms({ codex });
  const [logins, dir] = [tempFolder(), tempFolder()];
  const one = await company(logins, PATH);
  const { outside } = one.services;
  const two = await company(logins, PATH, outside);
  const companies = [one, two];
  /** The homes whose login the person signed out. */
  const signedOut = new Set<string | undefined>();
  symlinkSync(two.services.paths.data, join(dir, 'company-2'));
  for (const { services } of companies)
    Object.assign(services.host.app, { companies: { first: one.services.paths.data, dir } });

  const now = () => one.services.clock.now();
  const login = (who: Who) => {
    const id_token = `x.${Buffer.from(JSON.stringify({ email: people[who] })).toString('base64url')}.x`;
    return JSON.stringify({ tokens: { id_token, account_id: who }, last_refresh: new Date(now()).toISOString() });
  };
  const next = (who: Who | undefined) =>
    who ? writeFileSync(join(PATH, 'next'), login(who)) : rmSync(join(PATH, 'next'), { force: true });
  const own = join(outside.home, '.codex');
  mkdirSync(own, { recursive: true });
  const anybody = () => pick(Object.keys(people) as Who[]);
  const held = (account: Account) => one.services.accounts.signIns.homes.held(account).who;
  /** The companies whose account has its login there. */
  const at = ({ home }: Account) =>
    companies.flatMap((each) => each.plans().flatMap((account) => (account.home === home ? { each, account } : [])));

  const acts: Record<string, (of: (typeof companies)[number]) => unknown> = {
    async connects({ services, mine }) {
      const who = pick([anybody(), anybody(), undefined]);
      next(who);
      await services.accounts.add({ provider: 'codex' });
      if (who) mine.add(who);
      return who;
    },
    async 'signs in again'({ services, plans }) {
      const account = pick(plans());
      if (!account) return;
      const who = anybody();
      const before = held(account);
      next(who);
      const users = at(account);
      await services.accounts.login(account.id, { page: true });
      for (const { each } of users) {
        if (before) each.mine.delete(before);
        each.mine.add(who);
      }
      signedOut.delete(account.home);
      return `${account.id} as ${who}`;
    },
    async 'signs out'({ services, plans }) {
      const account = pick(plans());
      if (!account) return;
      const who = held(account);
      const users = at(account);
      await services.accounts.logout(account.id);
      for (const { each } of users) if (who) each.mine.delete(who);
      signedOut.add(account.home);
      return `${account.id} of ${who}`;
    },
    async removes({ services, plans, mine }) {
      const account = pick(plans());
      if (!account || random(2)) return;
      const who = held(account);
      await services.accounts.remove(account.id);
      if (who) mine.delete(who);
      return `${account.id} of ${who}`;
    },
    'signs in at the terminal'() {
      const who = anybody();
      writeFileSync(join(own, 'auth.json'), login(who));
      return who;
    },
    'signs out at the terminal': () => rmSync(join(own, 'auth.json'), { force: true }),
    async 'takes what is found'({ services: { accounts }, mine }) {
      const offer = pick((await accounts.detect(true)).found);
      if (!offer) return;
      const account = await accounts.found.useFound(offer.key);
      signedOut.delete(account.home);
      await accounts.checkNow(account.id);
      const who = held(account);
      if (who) mine.add(who);
      return `${offer.key}: ${account.id} of ${who}`;
    },
    async 'declines what is found'({ services: { accounts } }) {
      const offer = pick((await accounts.detect(true)).found);
      if (offer) await accounts.found.declineFound(offer.key);
      return offer?.key;
    },
    looks: ({ services }) => services.accounts.detect(true).then(() => ''),
    restarts: (company) => company.restart(),
  };
  const adds = ['connects', 'takes what is found'];
  for (let step = 0; step < 35; step++) {
    for (const { services } of companies) services.clock.advance(minuteMs);
    const before = companies.map(({ plans }) => plans().length);
    const name = pick(Object.keys(acts));
    const which = random(2);
    const what = await acts[name]?.(companies[which] as typeof one);
    await expect.poll(() => companies.flatMap(({ signIns }) => signIns()), { interval: 5 }).toEqual([]);
    for (const { check } of companies) await check();
    const state = companies.map(({ plans }) =>
      plans().map((one) => `${one.id.slice(-4)}@${one.home?.slice(-4)} ${held(one)} ${one.state}`),
    );
    log.push(`${which + 1} ${name}: ${what ?? ''} → ${state.join(' | ')}`);
    for (const [index, { plans, mine }] of companies.entries()) {
      if (!adds.includes(name))
        expect(plans().length, trouble('None comes by itself')).toBeLessThanOrEqual(before[index] ?? 0);
      const here = plans().map(held).filter(Boolean);
      // Of one address with two owners, nothing is merged.
      if (!here.includes('one') || !here.includes('two'))
        expect(new Set(here).size, trouble('Each login has one account')).toBe(here.length);
      for (const who of mine) expect(here, trouble(`${who} is still signed in`)).toContain(who);
      for (const { home, state } of plans())
        if (signedOut.has(home)) expect(state, trouble('What was signed out stays so')).toBe('needs_login');
    }
  }
}

test(
  'whoever signs in and out, by the app or beside it, no login is lost, doubled or taken back',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playLogins(seed);
  },
  timeForRuns(count),
);
