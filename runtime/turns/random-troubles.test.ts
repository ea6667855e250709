import { expect, test } from 'vitest';
import type { ErrorData } from '../../common/errors.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { settled, testTurns } from '../../tests/support/test-turns.ts';
import { timeForRuns } from '../../tests/support/time-for-runs.ts';
import type { EngineRequest } from '../engines/contract/engine-request.ts';
import { anAccount } from '../models/accounts/account.test-support.ts';

// For a long run: RUNS=2000 FIRST_RUN=1000 npx vitest run --project modules runtime/turns/random-troubles
const [count, first] = [Number(process.env.RUNS ?? 12), Number(process.env.FIRST_RUN ?? 1)];

const accountFailures: ErrorData[] = [
  { code: 'unavailable', message: 'The provider is overloaded. Retry later.' },
  { code: 'internal', message: 'The model request failed (HTTP 500).' },
  { code: 'timeout', message: 'The model was quiet for 10 min, so the attempt was cut.', details: { quietMs: 1 } },
  { code: 'rate_limited', message: 'The usage limit of this account was reached.' },
];

/** All that the model reads, in its order. */
function textOf({ history = [], input }: EngineRequest): string {
  const past = history.flatMap((message) => (message.role === 'user' ? message.parts : message.text));
  return [...past, ...input.map((item) => ('text' in item ? item.text : ''))].join('\n');
}

async function playTroubles(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const steered = new Map<EngineRequest | undefined, string>();
  const company = await testTurns({
    engine: {
      caps: { dynamicTools: true },
      async steer(runId, text) {
        const attempt = attempts.find((each) => each.runId === runId);
        steered.set(attempt, `${steered.get(attempt) ?? ''}\n${text}`);
        return attempt !== undefined;
      },
    },
  });
  const { services, chat, say, attempts, pass, crash, restart, ben, answers } = company;
  for (const { id } of services.accounts.list()) services.accounts.update(id, { enabled: false });
  for (const id of ['one', 'two'])
    services.accounts.save(
      anAccount({ id, provider: 'compatible', auth: 'none', baseUrl: `https://${id}.example/v1` }),
    );
  await services.catalog.refresh({ force: true });
  const room = chat([ben]);
  const said = new Map<string, string>();
  const log: string[] = [];
  const trouble = (what: string) => `${what} – seed ${seed}:\n${log.join('\n')}`;
  let lines = 0;
  let calls = 0;
  /** The answers that are being written. */
  const begun = new Map<EngineRequest, string>();

  const look = () => {
    const givenUp = answers(room).filter(
      ({ state, meta }) => state === 'failed' && !meta.nextTry && !/tried again|again and again/.test(meta.error ?? ''),
    );
    expect(givenUp, trouble('No line is given up')).toEqual([]);
    for (const attempt of attempts) {
      const text = textOf(attempt) + (steered.get(attempt) ?? '');
      const places = [...said.values()].map((words) => ({
        words,
        at: text.lastIndexOf(words),
        times: text.split(words).length - 1,
      }));
      const read = places.filter(({ at }) => at >= 0);
      expect(
        read.map(({ at }) => at),
        trouble('What was said last stands last'),
      ).toEqual(read.map(({ at }) => at).sort((a, b) => a - b));
      const past = (attempt.history ?? []).flatMap((message) => (message.role === 'assistant' ? message.text : []));
      const lost = [...begun.values()].filter(
        (words) => past.join('\n').includes(words) && !answers(room).some(({ body }) => body.includes(words)),
      );
      if (lost.length > 0)
        expect(text, trouble('What nobody heard is not taken for said')).toContain('I write it again, whole.');
      expect(text, trouble('No note piles up')).not.toMatch(/(My last attempt at this turn broke off.*\n)\1/);
      // Twice at most: an agent that is asked to try again reads the lines once more.
      expect(
        read.filter(({ times }) => times > 2),
        trouble('No line piles up'),
      ).toEqual([]);
    }
  };
  const steps: [name: string, step: () => unknown][] = [
    [
      'say',
      () => {
        const words = `Line number ${++lines}.`;
        said.set(say(room, words).id, words);
      },
    ],
    [
      'answer',
      () => {
        const attempt = attempts.shift();
        return attempt?.end(begun.get(attempt) ?? `Answer ${lines} <idle/>`);
      },
    ],
    ['fail', () => attempts.shift()?.end({ stop: 'error', error: accountFailures[random(accountFailures.length)] })],
    ['fail', () => attempts.shift()?.end({ stop: 'error', error: accountFailures[random(accountFailures.length)] })],
    [
      'work',
      () => {
        if (attempts[0] && begun.has(attempts[0])) return;
        const callId = `c${++calls}`;
        attempts[0]?.onStep?.('Let me look.');
        attempts[0]?.onEvent({ type: 'tool_start', callId, name: 'shop.list', args: {}, own: true });
        attempts[0]?.onEvent({ type: 'tool_end', callId, ok: true, summary: 'None' });
      },
    ],
    [
      'write',
      () => {
        const [attempt] = attempts;
        if (!attempt || begun.has(attempt)) return;
        const words = `Answer number ${begun.size + 1}.`;
        begun.set(attempt, words);
        attempt.onEvent({ type: 'text', delta: words });
        // The whole answer is there, and has yet to be posted.
        if (random(2) === 0) attempt.onStep?.(words);
      },
    ],
    ['crash', crash],
    ['update', restart],
    ['pass', () => pass(random(40) * minuteMs)],
  ];
  for (let n = 0; n < 40; n++) {
    const [name, step] = steps[random(steps.length)]!;
    log.push(name);
    await step();
    await settled();
    look();
  }
  // The outage is over.
  for (let n = 0; n < 30; n++) {
    log.push('recover');
    await pass(30 * minuteMs);
    look();
    while (attempts.length > 0) await attempts.shift()?.end('All done. <idle/>');
  }
  const last = answers(room).at(-1);
  const newest = services.chats.messages(room).findLast(({ authorKind }) => authorKind === 'human');
  expect([last?.state, (last?.seq ?? 0) > (newest?.seq ?? 0)], trouble('Each line is answered in the end')).toEqual(
    lines ? ['final', true] : [undefined, false],
  );
}

test(
  'whatever fails, stalls or ends meanwhile, each line is answered in the end',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playTroubles(seed);
  },
  timeForRuns(count),
);
