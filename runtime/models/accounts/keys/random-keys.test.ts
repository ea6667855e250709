import { cpSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { hourMs } from '../../../../common/time/durations.ts';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { emptyMachine } from '../../../../tests/support/empty-machine.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../../tests/support/memory-log.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testModelServer } from '../../../../tests/support/test-model-server.ts';
import { servicesIn } from '../../../../tests/support/test-services.ts';
import { timeForRuns } from '../../../../tests/support/time-for-runs.ts';
import type { Services } from '../../../services.ts';
import { runShutdownSteps } from '../../../start/run-shutdown-steps.ts';
import { shutdownSteps } from '../../../start/shutdown-steps.ts';
import { keySecretId } from './key-secrets.ts';

// For a long run: RUNS=500 FIRST_RUN=100 npm run play-long -- runtime/models/accounts/keys/random-keys.test.ts
const [count, first] = [Number(process.env.RUNS ?? 5), Number(process.env.FIRST_RUN ?? 1)];

const close = (services: Services) => runShutdownSteps(shutdownSteps(services), memoryLog());

/** A person connects services by keys, the same one twice too, replaces and deletes keys, while answers come late. */
async function playKeys(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const pick = <Item>(from: readonly Item[]) => from[random(from.length)] as Item;
  const log: string[] = [];
  const trouble = (what: string) => `${what} – seed ${seed}:\n${log.join('\n')}`;
  const [clock, outside] = [new ManualClock(), emptyMachine(tempFolder())];
  /** The servers that each key was given for. */
  const givenFor = new Map<string, Set<string>>();
  const strayed: string[] = [];
  let isCalm = false;
  let waiting = 0;

  const servers = [await testModelServer({ keys: [] }), await testModelServer({ keys: [] })];
  const names = new Map(servers.map(({ baseUrl }, at) => [baseUrl, ['north', 'south'][at]]));
  for (const server of servers) {
    server.intercept = async ({ key = '' }) => {
      if (key && !givenFor.get(key)?.has(server.baseUrl)) strayed.push(`${key} at ${names.get(server.baseUrl)}`);
      const isDown = !isCalm && random(5) === 0;
      waiting++;
      if (!isCalm) await pause(random(12));
      waiting--;
      log.push(`  ${names.get(server.baseUrl)} ${isDown ? 'fails' : 'judges'} ${key}`);
      if (isDown) return { status: 500 };
      return key.startsWith('sk-good') ? undefined : { status: 401 };
    };
  }

  let data = tempFolder();
  let services: Services;
  const start = async () => {
    services = await servicesIn(data, outside, clock);
    const opened = services;
    onTestFinished(() => close(opened));
    services.accounts.monitor.start();
  };
  await start();
  let keys = 0;
  const newKey = () => `sk-${pick(['good', 'good', 'wrong'])}-${String(++keys).padStart(12, '0')}`;
  /** The value of each stored key, and the accounts that work with it. */
  const stored = new Map<string, string>();
  const accounts = new Map<string, { url: string; secretId: string; enabled: boolean }>();
  const give = (key: string | undefined, url: string) => {
    if (key) givenFor.set(key, (givenFor.get(key) ?? new Set()).add(url));
  };
  const keep = (secretId: string, value: string) => {
    stored.set(secretId, value);
    for (const account of accounts.values()) if (account.secretId === secretId) give(value, account.url);
  };

  const acts: Record<string, () => unknown> = {
    async connects() {
      const url = pick(servers).baseUrl;
      const old = random(3) === 0 ? pick([...stored.keys()]) : undefined;
      const key = old ? stored.get(old) : newKey();
      give(key, url);
      const apiKey = old ? `secret://${old}` : key;
      const { id, secretId = '' } = await callMethod(services, 'accounts.add', {
        provider: pick(['openai', 'anthropic']),
        baseUrl: url,
        apiKey,
      });
      stored.set(keySecretId(secretId), key!);
      accounts.set(id, { url, secretId: keySecretId(secretId), enabled: true });
      return `${id} at ${names.get(url)} with ${key}`;
    },
    async 'replaces a key'() {
      const id = pick([...stored.keys()]);
      if (!id) return;
      const value = newKey();
      keep(id, value);
      await callMethod(services, 'secrets.save', { id, value });
      return `${id}: ${value}`;
    },
    async 'moves an account'() {
      const id = pick([...accounts.keys()]);
      const account = accounts.get(id);
      if (!account) return;
      const [url, secretId] = [pick(servers).baseUrl, pick([...stored.keys()])];
      give(stored.get(secretId), url);
      Object.assign(account, { url, secretId });
      services.settings.update({ providers: { [id]: { url, key: `secret://${secretId}` } } });
      return `${id} to ${names.get(url)} with ${stored.get(secretId)}`;
    },
    async 'switches an account'() {
      const id = pick([...accounts.keys()]);
      const account = accounts.get(id);
      if (!account) return;
      account.enabled = !account.enabled;
      await callMethod(services, 'accounts.update', { id, enabled: account.enabled });
      return `${id} ${account.enabled}`;
    },
    async 'removes an account'() {
      const id = pick([...accounts.keys()]);
      if (!id || random(2)) return;
      accounts.delete(id);
      await callMethod(services, 'accounts.remove', { id });
      return id;
    },
    'checks an account'() {
      const id = pick([...accounts.keys()]);
      if (id) callMethod(services, 'accounts.check', { id }).catch(() => {});
      return id;
    },
    'tries an account'() {
      const id = pick([...accounts.keys()]);
      if (id) callMethod(services, 'accounts.try', { id }).catch(() => {});
      return id;
    },
    waits: () => pause(random(15)),
    async 'is killed'() {
      const left = tempFolder();
      cpSync(data, left, { recursive: true });
      data = left;
      await close(services);
      await start();
    },
  };
  for (let step = 0; step < 30; step++) {
    const name = pick(Object.keys(acts));
    log.push(`${name}: ${(await acts[name]?.()) ?? ''}`);
    clock.advance(random(1000));
  }
  isCalm = true;
  await expect.poll(() => waiting).toBe(0);
  await pause(30);
  clock.advance(hourMs);
  services!.accounts.monitor.activity(true);
  await services!.accounts.monitor.refreshAll();
  const right = [...accounts].map(([id, { secretId, enabled }]) => {
    const state = stored.get(secretId)?.startsWith('sk-good') ? 'ok' : 'needs_login';
    return [id, enabled ? state : 'disabled'].join(' ');
  });
  const states = () => services.accounts.list().map(({ id, state }) => `${id} ${state}`);
  await expect.poll(() => states().sort(), { message: trouble('Each account is as its key is') }).toEqual(right.sort());
  expect(strayed, trouble('A key goes where it was given for')).toEqual([]);
}

test(
  'whatever comes late, an account works as its newest key does, and no other server sees it',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playKeys(seed);
  },
  timeForRuns(count),
);
