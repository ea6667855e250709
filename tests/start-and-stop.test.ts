import { spawnSync } from 'node:child_process';
import { chmodSync, copyFileSync, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { defaultSecurity } from '../common/security/security-settings.ts';
import { appVersion } from '../common/version.ts';
import { readRuntimeJson } from '../machine/companies/runtime-json.ts';
import { projectDir, runtimeCli } from '../scripts/folders.ts';
import { launchRuntime } from './support/runtime.ts';
import { tempFolder } from './support/temp-folder.ts';
import { talk } from './turns/talk.ts';

const runCli = (...args: string[]) =>
  spawnSync(process.execPath, [runtimeCli, ...args], { encoding: 'utf8', timeout: 20_000 });

test.each([[[]], [['--data']], [['--data', 'DATA', '--peer']], [['--data', 'DATA', '--peer', 'moon']]])(
  'the arguments %j get the usage text and make nothing',
  (args: string[]) => {
    const data = join(tempFolder(), 'company');
    const { status, stderr, stdout } = runCli(...args.map((arg) => (arg === 'DATA' ? data : arg)));
    expect([status, stdout, existsSync(data)]).toEqual([2, '', false]);
    expect(stderr).toMatch(/^usage: runtime-cli --data <dir>/);
  },
);

test('starts in order, leaves a private launch record, and stops in order', async () => {
  const data = tempFolder();
  const recordFile = join(data, 'runtime.json');
  writeFileSync(recordFile, 'left by an earlier start');
  chmodSync(recordFile, 0o644);

  const runtime = await launchRuntime({ data, env: { OSTREL_TOKEN: 'given-token' } });
  expect(readRuntimeJson(readFileSync(recordFile, 'utf8'))).toEqual({
    port: runtime.port,
    token: 'given-token',
    folder: data,
    pid: runtime.child.pid,
  });
  expect(statSync(recordFile).mode & 0o777).toBe(0o600);
  expect(runtime.token).toMatch(/^otl_[\w-]{43}$/);
  expect(await runtime.call('system.info')).toMatchObject({ version: appVersion, dataDir: data });
  expect(JSON.parse(readFileSync(join(projectDir, 'package.json'), 'utf8')).version).toBe(appVersion);

  const client = await runtime.connect();
  await client.subscribe('system');
  expect(await runtime.stop('SIGINT')).toBe(0);
  const stages = [
    'runtime starting',
    'reconciled',
    'redelivered unanswered messages',
    'http server listening',
    'runtime ready',
    'runtime stopping',
    'runtime stopped',
  ];
  expect(runtime.log().flatMap(({ msg }) => (stages.includes(msg) ? [msg] : []))).toEqual(stages);
  expect(runtime.problems()).toEqual([]);
  // SQLite removes its write-ahead log only when the connection is closed properly.
  expect(existsSync(join(data, 'ostrel.db-wal'))).toBe(false);
});

test('a second start finds the same company and seeds nothing again', async () => {
  const first = await launchRuntime();
  const company = (runtime: typeof first) => Promise.all([runtime.call('agents.list'), runtime.call('chats.list')]);
  const before = await company(first);
  await first.stop();
  expect(await company(await launchRuntime({ data: first.data }))).toEqual(before);
});

test('a company that runs is not started a second time, but a copy of its launch record holds up nobody', async () => {
  const first = await launchRuntime();
  // One that does not answer holds its company all the same.
  first.child.kill('SIGSTOP');
  const { status, stderr } = runCli('--data', first.data, '--fake', '--port', '0');
  expect([status, stderr]).toEqual([1, expect.stringContaining(`already running: process ${first.child.pid}`)]);

  const data = tempFolder();
  copyFileSync(join(first.data, 'runtime.json'), join(data, 'runtime.json'));
  await launchRuntime({ data });
});

test('notices end no runtime whose output nobody reads any more', async () => {
  const { runtime, say } = await talk();
  await runtime.call('settings.update', { security: defaultSecurity('secure') });
  for (const output of [runtime.child.stdout, runtime.child.stderr]) output?.destroy();
  for (const command of ['date', 'whoami']) {
    await say(`[[tool:shell.exec {"command":"${command}"}]]`);
    await expect.poll(() => runtime.call('security.requests')).toHaveLength(1);
    const [request] = await runtime.call('security.requests');
    await runtime.call('security.answer', { id: request?.id, answer: 'decline' });
  }
  await sleep(500);
  expect(await runtime.call('security.requests')).toEqual([]);
});

test('a start that fails half-way stops what it had started, and says why', () => {
  const data = tempFolder();
  const { status, stderr } = runCli('--data', data, '--fake', '--port', '70000');
  expect(status).toBe(1);
  expect(stderr).toMatch(/^runtime failed to start: .*70000/m);
  expect(readFileSync(join(data, 'logs', 'runtime.log'), 'utf8')).toContain('"runtime stopped"');
  expect(['ostrel.db-wal', 'runtime.json'].filter((file) => existsSync(join(data, file)))).toEqual([]);
});
