import { appendFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { dayMs } from '../../../../common/time/durations.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { anAccount } from '../../../models/accounts/account.test-support.ts';
import { codexTranscriptPath } from './codex-transcript-path.ts';
import { ManagedPaths } from './managed-paths.ts';
import { NativeSessionSeal } from './native-session-seal.ts';

const account = anAccount();

async function aPc() {
  const { db, clock, outside } = await testServices();
  const write = (name: string) => {
    const path = join(outside.home, '.codex/sessions', name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, 'one turn');
    return path;
  };
  const find = (ref: string, known?: string) => codexTranscriptPath(outside, undefined, ref, known);
  /** The guard as a freshly started runtime has it. */
  const start = (engine = 'codex', device = 'here') =>
    new NativeSessionSeal(engine, new ManagedPaths(db, clock, () => device), (_, ref, known) => find(ref, known), 1);
  return { clock, write, find, start, file: write('2026/01/02/rollout-1-t.jsonl') };
}

type Pc = Awaited<ReturnType<typeof aPc>>;

test.each<[string, (pc: Pc) => unknown]>([
  ['the file grew', ({ file }) => appendFileSync(file, '!')],
  ['the file was rewritten at the same size', ({ file }) => writeFileSync(file, 'own turn')],
  ['the file is gone', ({ file }) => rmSync(file)],
  ['it was opened again and never sealed', ({ start }) => start().opened(account, 't')],
  ['another PC sealed it', ({ start }) => start('codex', 'there').sealed(account, 't', '0.172.0')],
  ['an unknown version sealed it', ({ start }) => start().sealed(account, 't', '0.173.0')],
  ['it was forgotten', ({ start }) => start().forget(account, 't')],
  ['it lay for 91 days', ({ clock }) => clock.advance(91 * dayMs)],
])('trust holds after a restart, and ends when %s', async (_, change) => {
  const pc = await aPc();
  expect(await pc.start().trusted(account, 't')).toBe(false);
  await pc.start().sealed(account, 't', '0.172.0');
  expect(await pc.start().trusted(account, 't')).toBe(true);
  await change(pc);
  expect(await pc.start().trusted(account, 't')).toBe(false);
});

test('Claude Code is trusted from its first verified version on', async () => {
  const { start } = await aPc();
  for (const [version, trusted] of Object.entries({ '2.1.302': false, '2.1.303-beta': true, '2.2.0': true })) {
    await start('claude').sealed(account, 't', version);
    expect(await start('claude').trusted(account, 't'), version).toBe(trusted);
  }
});

test('a seal that was overtaken writes nothing, and memory keeps the newest 1024 sessions', async () => {
  const { start } = await aPc();
  const guard = start();
  void guard.sealed(account, 't', '0.172.0');
  guard.opened(account, 't');
  await guard.settled();
  expect([await guard.trusted(account, 't'), await start().trusted(account, 't')]).toEqual([true, false]);
  for (let n = 0; n < 1024; n++) guard.opened(account, `other${n}`);
  expect([await guard.trusted(account, 't'), await guard.trusted(account, 'other0')]).toEqual([false, true]);
});

test("Codex's file is the known one while it fits, else the newest; a revert's file is the one watched", async () => {
  const { write, find, start, file } = await aPc();
  const older = write('2025/12/31/rollout-0-t.jsonl');
  for (const stale of [undefined, `${older}.gone`, write('../rollout-2-t.jsonl')]) {
    expect(await find('t', stale)).toBe(file);
  }
  expect([await find('t', older), await find('.')]).toEqual([older, undefined]);

  const reverted = write('2025/12/31/rollout-3-t_u.jsonl');
  await start().sealed(account, 't', '0.172.0', reverted);
  expect(await start().trusted(account, 't')).toBe(true);
  appendFileSync(reverted, '!');
  expect(await start().trusted(account, 't')).toBe(false);
});
