import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { minuteMs } from '../../../../common/time/durations.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { standInPrograms } from '../../../../tests/support/stand-in-programs.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { timeForRuns } from '../../../../tests/support/time-for-runs.ts';
import type { Engine } from '../../../engines/contract/engine.ts';
import { EngineRegistry } from '../../../engines/engine-registry.ts';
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

async function playLogins(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const pick = <Item>(from: readonly Item[]) => from[random(from.length)] as Item;
  const log: string[] = [];
  const trouble = (what: string) => `${what} – seed ${seed}:\n${log.join('\n')}`;
  const PATH = standInPrograms({ codex });
  const services = await testServices({}, { PATH });
  await services.accounts.dispose();
  const accounts = new AccountsService(services, false);
  services.accounts = accounts;
  onTestFinished(() => accounts.dispose());
  const { homes } = accounts.signIns;
  const { clock, outside, supervisor } = services;
  const checkAccount: Engine['checkAccount'] = async (account) => {
    const { at, email } = homes.held(account);
    return at > 0 ? { state: 'ok', plan: 'plus', email } : { state: 'needs_login' };
  };
  services.engines = new EngineRegistry({ codex: () => ({ checkAccount, dispose() {} }) as unknown as Engine });

  const login = (who: Who) => {
    const id_token = `x.${Buffer.from(JSON.stringify({ email: people[who] })).toString('base64url')}.x`;
    return JSON.stringify({ tokens: { id_token, account_id: who }, last_refresh: new Date(clock.now()).toISOString() });
  };
  const next = (who: Who | undefined) =>
    who ? writeFileSync(join(PATH, 'next'), login(who)) : rmSync(join(PATH, 'next'), { force: true });
  const own = join(outside.home, '.codex');
  mkdirSync(own, { recursive: true });
  const anybody = () => pick(Object.keys(people) as Who[]);
  const plans = () => accounts.list().filter(({ provider }) => provider === 'codex');
  const whoHas = () => plans().map((account) => homes.held(account).who);
  const idle = async () => {
    await expect
      .poll(() => supervisor.leases().filter(({ owner }) => owner.startsWith('login:')), { interval: 5 })
      .toEqual([]);
    for (const { id } of plans()) await accounts.checkNow(id);
  };
  /** Whom the person signed in here, and neither signed out nor removed. */
  const mine = new Set<string>();
  const signedOut = new Set<string>();

  const acts: Record<string, () => unknown> = {
    async connects() {
      const who = pick([anybody(), anybody(), undefined]);
      next(who);
      await accounts.add({ provider: 'codex' });
      if (who) mine.add(who);
      return who;
    },
    async 'signs in again'() {
      const account = pick(plans());
      if (!account) return;
      const who = anybody();
      const before = homes.held(account).who;
      next(who);
      await accounts.login(account.id, { page: true });
      if (before) mine.delete(before);
      mine.add(who);
      signedOut.delete(account.id);
      return `${account.id} as ${who}`;
    },
    async 'signs out'() {
      const account = pick(plans());
      if (!account) return;
      const { who } = homes.held(account);
      await accounts.logout(account.id);
      if (who) mine.delete(who);
      signedOut.add(account.id);
      return `${account.id} of ${who}`;
    },
    async removes() {
      const account = pick(plans());
      if (!account || random(2)) return;
      const { who } = homes.held(account);
      await accounts.remove(account.id);
      if (who) mine.delete(who);
      return `${account.id} of ${who}`;
    },
    'signs in at the terminal'() {
      const who = anybody();
      writeFileSync(join(own, 'auth.json'), login(who));
      return who;
    },
    'signs out at the terminal': () => rmSync(join(own, 'auth.json'), { force: true }),
    async 'takes what is found'() {
      const offer = pick((await accounts.detect(true)).found);
      if (!offer) return;
      const account = await accounts.found.useFound(offer.key);
      signedOut.delete(account.id);
      await accounts.checkNow(account.id);
      const { who } = homes.held(account);
      if (who) mine.add(who);
      return `${offer.key}: ${account.id} of ${who}`;
    },
    async 'declines what is found'() {
      const offer = pick((await accounts.detect(true)).found);
      if (offer) await accounts.found.declineFound(offer.key);
      return offer?.key;
    },
    looks: () => accounts.detect(true).then(() => ''),
  };
  const adds = ['connects', 'takes what is found'];
  for (let step = 0; step < 25; step++) {
    clock.advance(minuteMs);
    const before = plans().length;
    const name = pick(Object.keys(acts));
    const what = await acts[name]?.();
    await idle();
    log.push(
      `${name}: ${what ?? ''} → ${plans().map((one) => `${one.id.slice(-4)} ${homes.held(one).who} ${one.state}`)}`,
    );
    if (!adds.includes(name)) expect(plans().length, trouble('None comes by itself')).toBeLessThanOrEqual(before);
    const held = whoHas().filter(Boolean);
    // Of one address with two owners, nothing is merged.
    if (!held.includes('one') || !held.includes('two'))
      expect(new Set(held).size, trouble('Each login has one account')).toBe(held.length);
    for (const who of mine) expect(held, trouble(`${who} is still signed in`)).toContain(who);
    for (const { id, state } of plans())
      if (signedOut.has(id)) expect(state, trouble('What was signed out stays so')).toBe('needs_login');
  }
}

test(
  'whoever signs in and out, by the app or beside it, no login is lost, doubled or taken back',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playLogins(seed);
  },
  timeForRuns(count),
);
