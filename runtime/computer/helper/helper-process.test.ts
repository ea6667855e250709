import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { HelperProcess } from './helper-process.ts';

/** A helper that does what the name of a window's title says, and writes down what it was asked. */
const program = `
import { appendFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
const say = (line) => process.stdout.write(line + '\\n');
say('Welcome!\\n\\n{"ready":true,"protocol":"4"}\\r');
createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, op, args } = JSON.parse(line);
  appendFileSync('asked', process.pid + ' ' + op + '\\n');
  const answers = {
    windows: () => say(JSON.stringify({ id, ok: true, result: [{ hwnd: 1, title: 'Grüße' }, { hwnd: 'x' }, 7] })),
    release: () => say(JSON.stringify({ id, ok: true })),
    cursor: () => say('{"id":' + id + '}'),
    tree: () => say('nonsense\\n[]\\n{"id":"' + id + '"}\\n{"id":' + id + ',"ok":true,"result":{"nodes":"none"}}'),
    scroll: () => say(JSON.stringify({ id, ok: false, error: { code: 'person_active', message: 'Busy.', wheel: { turned: 2, planned: 5 } } })),
    move: () => process.exit(1),
  };
  answers[op]?.();
});`;

function play(script = program, deadlineMs = 60_000) {
  const cwd = tempFolder();
  writeFileSync(join(cwd, 'helper.mjs'), script);
  const log = memoryLog();
  const supervisor = new ProcessSupervisor({ log });
  const startFailure = { exit: 'It ended.', timeout: 'It hangs.', repeated: 'Again and again.' };
  const helper = new HelperProcess({
    supervisor: { spawn: (options) => supervisor.spawn({ ...options, cwd }) },
    log,
    program: { command: process.execPath, args: ['helper.mjs'], startTimeoutMs: 20_000, startFailure },
    deadline: (op) => (op === 'release' ? 60_000 : deadlineMs),
  });
  onTestFinished(async () => {
    await helper.dispose();
    await supervisor.killAll(0);
  });
  const asked = () => readLines(join(cwd, 'asked'));
  return { helper, log, asked };
}

function readLines(file: string): string[][] {
  return (
    attempt(() =>
      readFileSync(file, 'utf8')
        .trim()
        .split('\n')
        .map((line) => line.split(' ')),
    ) ?? []
  );
}

test('whatever a helper says, its callers get a result of the right form or a failure', async () => {
  const { helper, log } = play();
  expect(await helper.call('windows', {})).toEqual([{ hwnd: 1, title: 'Grüße', process: '', pid: 0 }]);
  expect(await helper.call('tree', {})).toMatchObject({ nodes: [], title: '', truncated: false });
  await expect(helper.call('cursor', {})).rejects.toMatchObject({
    code: 'internal',
    message: 'The computer-use helper failed.',
  });
  await expect(helper.call('scroll', { dx: 0, dy: 5 })).rejects.toMatchObject({
    code: 'conflict',
    details: { humanActive: true, wheel: { turned: 2, planned: 5 } },
  });
  expect(log.problems()).toEqual([
    'computer helper protocol mismatch',
    'computer helper is not DPI aware; coordinates may be scaled',
  ]);
});

test('a helper that is late, ends or is stopped in the midst of an input lets go of everything', async () => {
  const { helper, asked } = play(program, 300);
  const other = helper.call('focused', {});
  const late = helper.call('click', { x: 1, y: 1 });
  const outcomes = await Promise.allSettled([late, other]);
  expect(outcomes.map((outcome) => outcome.status === 'rejected' && outcome.reason.message).sort()).toEqual([
    expect.stringMatching(/^The computer did not answer "(click|focused)" in time\./),
    expect.stringMatching(/^The computer (did not answer|-use)|^The computer-use helper was restarted\./),
  ]);
  await expect.poll(() => asked().at(-1)?.[1]).toBe('release');

  await expect(helper.call('move', { x: 1, y: 1 })).rejects.toThrow('The computer-use helper stopped.');
  await expect
    .poll(() =>
      asked()
        .slice(-2)
        .map(([, op]) => op),
    )
    .toEqual(['move', 'release']);
  expect(new Set(asked().map(([pid]) => pid)).size).toBe(3);
});

test('a stopped input is ended, though the helper goes on', async () => {
  const { helper, asked } = play();
  const stop = new AbortController();
  const typing = helper.call('type', { text: 'a long letter' }, { signal: stop.signal });
  typing.catch(() => {});
  await expect.poll(() => asked().length).toBe(1);
  stop.abort();
  await expect(typing).rejects.toMatchObject({ code: 'cancelled', message: 'Stopped.' });
  await expect.poll(() => asked().map(([, op]) => op)).toEqual(['type', 'release']);
  expect(new Set(asked().map(([pid]) => pid)).size).toBe(1);
});

test('a helper that never starts is not tried for ever', async () => {
  const { helper } = play('process.exit(1)');
  for (let round = 0; round < 3; round++) await expect(helper.call('windows', {})).rejects.toThrow('It ended.');
  await expect(helper.call('windows', {})).rejects.toMatchObject({ message: 'Again and again.', retryAfterMs: 60_000 });
});
