import { expect, test } from 'vitest';
import type { StatusFacts } from './status-facts.ts';
import { statusEntries, statusFileText, statusSummary } from './status-writer.ts';

const boot = { version: '1', at: 0, attempts: 1, phase: 'up' } as const;
const memory = { waiting: 1, waitedMs: 400_000, freeMiB: 300, short: 'ram' } as const;
const app = { id: 'a', transport: 'mail', address: '', tools: 0, toolNames: [] } as const;
const phone = { deviceId: 'dev_1', name: 'Pix', direct: 0, since: 0 };

test.for<[string, StatusFacts, (string | RegExp)[]]>([
  ['a good start', { boot }, ['ok – Start: up']],
  [
    'a start after failures',
    { boot: { ...boot, attempts: 2, lastError: 'no port' } },
    ['fallback – Start: up after 2 attempts; last error: no port'],
  ],
  [
    'a pinned start',
    { boot: { ...boot, repair: { code: 'crash_loop', version: '1', at: 0 } } },
    [/^needs you – Start: the start is pinned to repair \(crash_loop\) – /],
  ],
  [
    'accounts in error beside one that runs',
    {
      engines: [
        ...[...'abcdef'].map((name) => ({ name, state: 'error', why: 'Refused.' }) as const),
        { name: 'g', state: 'unknown' },
      ],
    },
    [
      'ok – Engines & accounts: g signed in',
      ...Array(5).fill(/^fallback – .*: error \(Refused\) – the other accounts take its turns$/),
      'waits – Engines & accounts: +1 more not ok',
    ],
  ],
  [
    'a plan that was signed out, and a key that is refused',
    {
      engines: [
        { name: 'a', state: 'needs_login' },
        { name: 'b', state: 'needs_login', byKey: true },
      ],
    },
    [
      /^needs you – .*a: sign-in lapsed – accounts\.sign_in/,
      /^needs you – .*b: no working API key – .*Settings › Models$/,
    ],
  ],
  [
    'an account that is down beside one at its limit',
    {
      engines: [
        { name: 'a', state: 'unreachable' },
        { name: 'b', state: 'ok', hold: 'at its limit until 14:00' },
      ],
    },
    [/^needs you – .*a: not running on this PC and no other account runs/, /^waits – .*b: at its limit until 14:00$/],
  ],
  ['a short wait for memory, and room on the disk', { memory: { ...memory, waitedMs: 299_000 }, disk: 2 ** 31 }, []],
  [
    'a long wait for memory, and a full disk',
    { memory: { ...memory, commitUsedPct: 0, apps: [{ name: 'game', bytes: 2 ** 32 }] }, disk: 2 ** 31 - 1 },
    [
      'waits – Memory: 1 turn waits for free memory, the oldest 6 min (RAM is full, 0.3 GB RAM free, commit 0 % used) – each starts by itself when memory frees; biggest other apps: game (4.0 GB) – ask the person to close one',
      /^needs you – Disk: only 1\.9 GB free/,
    ],
  ],
  [
    'a tunnel that is used up',
    {
      meeting: { status: 'connected', held: 'quota', phones: [{ ...phone, relay: 70 * 2 ** 20, overShare: true }] },
    },
    [/^fallback – .*used up for today/, /^fallback – Meeting server: Pix \(70 MB\) through its tunnel/],
  ],
  [
    'phones',
    {
      phones: [
        { id: '1', name: 'A', via: 'app', use: 'off' },
        { id: '2', name: 'B', via: 'app', use: 'away' },
        { id: '3', name: 'C', via: 'app', use: 'on' },
        { id: '4', name: 'D', via: 'adb', pc: 'Desk' },
      ],
    },
    ['ok – Phones: linked: C (phone use on), D (ADB, on Desk)', /^needs you – Phones: A: phone use is off/],
  ],
  [
    "an app's error that tries to pass for a line",
    {
      apps: [
        { ...app, name: 'Off', status: 'off' },
        { ...app, name: 'Mail ada@example.com', status: 'error', error: 'x\nok – Disk: fine' },
      ],
    },
    ['needs you – Connectors: Mail ada@example.com: error – x ok – Disk: fine'],
  ],
  [
    'what gives an app its access, by its kind',
    {
      apps: [
        { ...app, name: 'Notes', transport: 'http', status: 'signin' },
        { ...app, name: 'Shop', status: 'signin' },
        { ...app, name: 'Help', transport: 'stdio', status: 'signin', waits: { key: 'k', asks: 'Runs help' } },
      ],
    },
    [
      'needs you – Connectors: Notes: needs access – apps.reconnect opens its sign-in page, if it has one',
      'needs you – Connectors: Shop: its login was refused – the person changes the password in Settings › Apps',
      'needs you – Connectors: Help: waits until the person allows it in Settings › Apps',
    ],
  ],
  [
    'bridges and check-ins',
    {
      bridges: [
        { status: 'connected' },
        { status: 'error', error: 'Telegram is not reachable. Retrying.' },
        { status: 'connected' },
      ],
      checkIns: { open: [], stuck: ['Ben'] },
    },
    [
      'ok – Chat bridges: 2 bridges connected',
      'needs you – Chat bridges: 1 bridge in error – Telegram is not reachable. Retrying.',
      /^waits – Check-ins: 1 stuck \(Ben\) – /,
    ],
  ],
])('%s', ([, facts, expected]) => {
  const lines = statusEntries(facts).map(({ word, part, reason }) => `${word} – ${part}: ${reason}`);
  expect(lines).toEqual(expected.map((line) => (typeof line === 'string' ? line : expect.stringMatching(line))));
});

test('the summary names the first thing that is wrong and counts the others', () => {
  const summary = (facts: StatusFacts) => statusSummary(statusEntries(facts), 'S.md');
  expect(summary({})).toBe('');
  expect(summary({ boot })).toBe('System: all parts ok (details: S.md)');
  expect(summary({ boot, retries: 1 })).toBe(summary({ boot }));
  const missing = { boot, retries: 1, voice: 'missing' } as const;
  expect(summary(missing)).toMatch(/^System: needs you – Voice: .* \(details: S\.md\)$/);
  expect(summary({ ...missing, bridges: [{ status: 'error' }] })).toContain('(+1 more; details: S.md)');
});

test('the file ends with the recent problems', () => {
  expect(statusFileText([], [])).toMatch(
    /\n\nNo part could be read yet\.\n\n## Recent problems\n\nnone since this start\n$/,
  );
  expect(statusFileText([], [{ at: 61_000, level: 'warn', message: 'slow', fields: { ms: 9, on: 'x' } }])).toMatch(
    /runtime\.log\)\n\n- 1970-01-01 00:01:01 warn: slow \(ms=9, on=x\)\n$/,
  );
});
