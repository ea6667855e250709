import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import type { OverdueCall } from '../timeout-review.ts';
import { BoundedOutput } from './bounded-output.ts';

test('a command runs with its secrets filled in, and gives its output masked', async () => {
  const { services, mara } = await testCompany();
  await services.secrets.save({ id: 'key', label: 'Key', kind: 'api_key', value: 'abcdefgh12345678' });
  const call = toolsOf(services, mara);
  const run = (command: string, more = {}) => call('shell.exec', { command, ...more });
  expect((await run('cat; printf $KEY | wc -c; echo $KEY', { env: { KEY: 'secret://key' } })).text).toBe(
    '16\nsecret://key\n[exit code 0]',
  );
  expect(await run('pwd >&2; exit 3')).toMatchObject({
    isError: true,
    text: `${services.paths.workspace}\n[exit code 3]`,
  });
  expect((await run('true', { env: { KEY: 'secret://none' } })).text).toBe(
    'secret://none is not in the secrets catalog (secrets.list).',
  );
  expect((await run('seq 1000000')).text).toMatch(
    /^1\n2\n.*\[output truncated: 6888896 bytes.*\n1000000\n\[exit code 0\]$/s,
  );
  expect((await run('ln -s .. up')).isError).toBe(false);
  expect((await run('rm -r up/logs')).text).toMatch(/^BLOCKED – not executed\. /);
});

test('a secret across the cut of a long output shows no piece of itself', () => {
  const output = new BoundedOutput();
  const secret = `${'S'.repeat(39)} `;
  for (let n = 0; n < 5000; n++) output.add(Buffer.from(secret));
  expect(output.text((text) => text.replaceAll(secret, '*'))).not.toContain('S');
});

test.each(['a', 'я', '中', '🦊'])('as much of a long output is shown in any script (%s)', (letter) => {
  const output = new BoundedOutput();
  const line = Buffer.from(letter.repeat(1000));
  for (let n = 0; n < 500; n++) output.add(line);
  const [start, , end] = output.text((text) => text).split('\n');
  expect([start, end]).toEqual([6000, 14_000].map((length) => letter.repeat(length / letter.length)));
});

test('Stop ends a command with all its children, even those that ignore signals or leave its group', async () => {
  const { services, mara } = await testCompany();
  const call = toolsOf(services, mara);
  const file = join(services.paths.workspace, 'pids');
  const command = `trap '' TERM; sleep 600 & a=$!; setsid sleep 600 & echo $$ $a $! > next; mv next pids; wait`;
  const running = call('shell.exec', { command });
  await vi.waitUntil(() => existsSync(file), 20_000);
  call.stop();
  expect((await running).text).toContain('[Ended early: The turn was stopped.]');
  const lives = (pid: string) =>
    / [^Z] /.test(attempt(() => readFileSync(`/proc/${pid}/stat`, 'utf8').replace(/.*\)/, '').slice(0, 3)) ?? '');
  await vi.waitUntil(() => !readFileSync(file, 'utf8').trim().split(' ').some(lives), 20_000);
  expect(call.items()[0]).toMatchObject({ effectStatus: 'unknown' });
});

test('a command past its time runs on until the review ends it', async () => {
  const seen: OverdueCall[] = [];
  const toolTimeout = async (overdue: OverdueCall) =>
    seen.push(overdue) === 1
      ? Promise.reject(new Error('no model'))
      : { action: 'abort' as const, reason: 'It waits for input.' };
  const { services, mara } = await testCompany({ subconscious: { toolTimeout } });
  const call = toolsOf(services, mara);
  const { text } = await call('shell.exec', { command: 'echo Continue?; sleep 600', timeoutSeconds: 1 });
  expect(text).toMatch(/^Continue\?\n\[Ended early: .*It waits for input\.\]$/);
  expect(seen[1]!.args).toEqual({});
  expect(call.items().filter(({ name }) => name === 'tool.timeout')).toMatchObject([
    { data: { action: 'wait', seconds: 1 } },
    { data: { action: 'abort' } },
  ]);
});

test('a command that outlasts what the engine waits for goes on, and its result is waited for in a file', async () => {
  const { services, mara } = await testCompany();
  const call = toolsOf(services, mara, { longestCallMs: 30_500 });
  const command = 'echo one; until [ -e go ]; do sleep 0.1; done; echo two';
  const { text } = await call('shell.exec', { command });
  const [, file = ''] = /^one\n\[It still runs\. .* come into (\S+);/.exec(text) ?? [];
  await call('files.write', { path: 'go', content: '' });
  await vi.waitUntil(() => existsSync(file), 20_000);
  expect(readFileSync(file, 'utf8')).toBe('one\ntwo\n[exit code 0]');
});

test('a long command makes way for what a person says meanwhile, and goes on', async () => {
  const { services, chat, say, next, ben } = await testTurns({ engine: { steer: async () => true } });
  say(chat([ben]), 'Build it');
  const { runId } = await next();
  const call = toolsOf(services, ben, { runId });
  useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const running = call('shell.exec', { command: 'touch begun; until [ -e go ]; do sleep 0.1; done; echo built' });
  await vi.waitUntil(() => existsSync(join(services.paths.workspace, 'begun')), 20_000);
  say(chat([ben]), 'Are you there?');
  await settled();
  vi.advanceTimersByTime(10_000);
  const { text } = await running;
  const [, file = ''] = /A person has written meanwhile.* come into (\S+);/.exec(text) ?? [];
  await call('files.write', { path: 'go', content: '' });
  await vi.waitUntil(() => existsSync(file), 20_000);
  expect(readFileSync(file, 'utf8')).toBe('built\n[exit code 0]');
});

test('a command that would write a mask over its value does not run', async () => {
  const { services, mara } = await testCompany();
  await services.secrets.save({ id: 'key', label: 'Key', kind: 'api_key', value: 'abcdefgh12345678' });
  const call = toolsOf(services, mara);
  const run = async (command: string) => (await call('shell.exec', { command })).text;
  const env = join(services.paths.workspace, 'app', '.env');
  await run('mkdir app; echo PORT=80 > app/.env');
  appendFileSync(env, 'KEY=abcdefgh12345678\n');
  for (const command of [
    'cat > app/.env <<END\nPORT=81\nKEY=secret://key\nEND',
    'cd app && printf "KEY=secret://key" | tee .env',
    `sed -i 's/KEY=secret:..key/KEY="secret://key"/' '${env}'`,
  ])
    expect(await run(command)).toMatch(/^Not run: it names secret:\/\/key, .*\.env/);
  expect(await run('sed -i s/80/81/ app/.env')).toBe('(no output)\n[exit code 0]');
  expect(readFileSync(env, 'utf8')).toBe('PORT=81\nKEY=abcdefgh12345678\n');
  expect(await run('echo KEY=secret://key > new')).toContain('went into this command as these words');
});
