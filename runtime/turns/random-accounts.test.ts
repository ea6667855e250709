import { expect, test } from 'vitest';
import type { ErrorData } from '../../common/errors.ts';
import { usableNow } from '../../common/models/accounts/blocked.ts';
import type { Account } from '../../common/records/account.ts';
import { minuteMs, secondMs } from '../../common/time/durations.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { settled, testTurns } from '../../tests/support/test-turns.ts';
import { timeForRuns } from '../../tests/support/time-for-runs.ts';
import { anAccount } from '../models/accounts/account.test-support.ts';

// For a long run: RUNS=2000 FIRST_RUN=1000 npx vitest run --project modules runtime/turns/random-accounts
const [count, first] = [Number(process.env.RUNS ?? 5), Number(process.env.FIRST_RUN ?? 1)];

const stallMs = 10 * minuteMs;
const moods: Record<string, ErrorData | undefined> = {
  works: undefined,
  stalls: {
    code: 'timeout',
    message: 'The model was quiet for 10 min, so the attempt was cut.',
    details: { quietMs: 1 },
  },
  breaks: { code: 'internal', message: 'The model request failed (HTTP 500).' },
  'is at its limit': { code: 'rate_limited', message: 'The usage limit of this account was reached.' },
  'refuses its key': { code: 'unavailable', message: 'The provider did not accept this API key.' },
};

async function playAccounts(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const listModels = async ({ id }: Account) => [
    { model: 'any', name: 'Any', efforts: [] },
    ...(id === 'near' ? [{ model: 'mine', name: 'Mine', efforts: [] }] : []),
  ];
  const { services, chat, say, attempts, pass, ben, answers } = await testTurns({ engine: { listModels } });
  const { accounts, clock } = services;
  for (const { id } of accounts.list()) accounts.update(id, { enabled: false });
  const mood = new Map<string, string>();
  const addresses = { near: 'http://127.0.0.1:9/v1', one: 'https://one.example/v1', two: 'https://two.example/v1' };
  for (const [id, baseUrl] of Object.entries(addresses)) {
    accounts.save(anAccount({ id, provider: 'compatible', auth: 'none', baseUrl }));
    mood.set(id, 'works');
  }
  accounts.save(anAccount({ id: 'paid', provider: 'compatible', auth: 'api_key', baseUrl: 'https://paid.example/v1' }));
  await services.catalog.refresh({ force: true });
  const [room, privateRoom] = [chat([ben]), chat([ben])];
  const log: string[] = [];
  const trouble = (what: string) => `${what} – seed ${seed}:\n${log.join('\n')}`;
  const failedAt = new Map<string, number>();
  /** Of the line being played. `someCan`: an account could do it now. `fresh`: one that has not stalled. */
  let asked: string[] = [];
  let [someCan, fresh] = [false, false];

  /** Plays the accounts until nothing is asked of them. */
  const play = async () => {
    await settled();
    for (let attempt = attempts.shift(); attempt; attempt = attempts.shift()) {
      const { id } = attempt.account;
      const isSecret = attempt.text.includes('Secret');
      const error = moods[mood.get(id) ?? ''];
      log.push(`  ${isSecret ? 'the secret: ' : ''}${id} ${error ? mood.get(id) : 'answers'}`);
      expect(isSecret ? ['near'] : Object.keys(addresses), trouble('Nothing goes where it may not')).toContain(id);
      if (!isSecret) {
        if (someCan) expect(asked, trouble('No account is asked twice for a line')).not.toContain(id);
        asked.push(id);
        const lately = clock.now() - (failedAt.get(id) ?? -Infinity) < 30 * minuteMs;
        expect(fresh && lately, trouble('What stalled lately is asked last')).toBe(false);
      }
      if (error?.code === 'timeout') {
        failedAt.set(id, clock.now() + stallMs);
        clock.advance(stallMs);
      } else if (!error) failedAt.delete(id);
      await attempt.end(error ? { stop: 'error', error } : 'Done. <idle/>');
    }
  };

  for (let n = 0; n < 25; n++) {
    const id = [...mood.keys()][random(mood.size)]!;
    const how = Object.keys(moods)[random(Object.keys(moods).length)]!;
    log.push(`${id} ${how}`);
    mood.set(id, how);
    if (random(4) === 0) say(privateRoom, `Secret ${n}`, { model: 'compatible:mine' });
    [asked, someCan, fresh] = [[], false, false];
    if (random(3) === 0) await pass(random(60) * minuteMs + secondMs);
    await play();

    const willing = [...mood].filter(
      ([one, state]) => state === 'works' && usableNow(accounts.require(one), clock.now()),
    );
    [asked, someCan, fresh] = [[], willing.length > 0, willing.some(([one]) => !failedAt.has(one))];
    log.push('a line');
    say(room, `Line ${n}`);
    await play();
    if (someCan) expect(answers(room).at(-1)?.state, trouble('What some account can do gets done')).toBe('final');
  }
}

test(
  'whatever accounts do, a line goes to one that works, and to none that it may not reach',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playAccounts(seed);
  },
  timeForRuns(count),
);
