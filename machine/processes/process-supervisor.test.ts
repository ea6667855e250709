import { spawnSync } from 'node:child_process';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished, test, vi } from 'vitest';
import { KvStore } from '../../runtime/storage/kv-store.ts';
import { databaseAt } from '../../tests/support/database-at.ts';
import { memoryLog } from '../../tests/support/memory-log.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { RunningRecord } from './left-running.ts';
import type { LeaseOptions } from './process-lease.ts';
import { ProcessSupervisor } from './process-supervisor.ts';
import { thisSystem } from './process-system.ts';

const sleeper = { command: 'sleep', args: ['60'], owner: 'test' };
/** A child and a grandchild that ignore SIGTERM, under a parent that does not. */
const stubbornTree = `sh -c 'trap "" TERM; sleep 60 & echo $$ $!; wait' &`;

function supervise() {
  const log = memoryLog();
  const supervisor = new ProcessSupervisor({ log });
  onTestFinished(() => supervisor.killAll(0));

  /** Runs a script whose first line of output lists process ids. */
  async function shell(script: string, options?: Partial<LeaseOptions>) {
    const lease = supervisor.spawn({ command: 'sh', args: ['-c', script], owner: 'test', ...options });
    const { value } = await createInterface(lease.child.stdout!)[Symbol.asyncIterator]().next();
    const pids: number[] = value.split(' ').map(Number);
    onTestFinished(() => {
      for (const pid of living(pids)) thisSystem.signal(pid, 'SIGKILL');
    });
    return { lease, pids };
  }

  return { supervisor, log, shell };
}

/** A zombie is dead: only its entry waits for whoever adopted it. */
function living(pids: number[]): number[] {
  return pids.filter((pid) =>
    /^[^Z]/.test(
      spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`])
        .stdout.toString()
        .trim(),
    ),
  );
}

test('stubborn grandchildren are gone when their lease is released', async () => {
  const { supervisor, shell } = supervise();
  const { lease, pids } = await shell(`${stubbornTree} wait`);
  expect(living(pids)).toHaveLength(2);

  await lease.release();

  expect([living(pids), supervisor.leases(), await lease.exited]).toEqual([[], [], undefined]);
});

test('a stop ends every tree, also what is left of a lease that has ended', async () => {
  const { supervisor, shell } = supervise();
  const running = await shell(`${stubbornTree} wait`);
  const released = await shell(`${stubbornTree} wait`);
  void released.lease.release();
  await released.lease.exited;

  await supervisor.killAll(100);

  expect(living([...running.pids, ...released.pids])).toEqual([]);
  await expect(supervisor.spawnAlone({ ...sleeper, group: 'g' })).rejects.toThrow('The app is stopping');
});

test.each([
  ['linux', { birth: 'another boot' }],
  ['darwin', { startedAt: 1 }],
] as const)('what a crash left running is ended by the next runtime, and nothing else: %s', async (platform, other) => {
  const kv = new KvStore(databaseAt());
  const system = { ...thisSystem, platform };
  const supervise = (folder: string, runtime?: number) => {
    const supervisor = new ProcessSupervisor({ system, record: new RunningRecord(kv, folder, runtime) });
    onTestFinished(() => supervisor.killAll(0));
    return supervisor;
  };
  const crashed = supervise('/company', 2 ** 31);
  const [left, stranger] = [crashed.spawn(sleeper), crashed.spawn(sleeper)];
  const ofLiving = supervise('/company').spawn(sleeper);
  const spared = [stranger.pid!, ofLiving.pid!];
  const change = (pid: number, changes: object) => {
    const row = kv.get<object>('running-processes', `${pid}`);
    kv.set('running-processes', `${pid}`, { ...row, ...changes }, 1);
  };
  // Its id was that of a process which ended long ago.
  change(stranger.pid!, other);
  // The clock was set meanwhile.
  if (platform === 'linux') change(left.pid!, { startedAt: 1 });

  await supervise('/copy').endLeftRunning();
  expect(living([left.pid!, ...spared])).toHaveLength(3);
  await supervise('/company').endLeftRunning();
  await left.exited;
  expect(living(spared)).toEqual(spared);
});

test('what a finished command left running goes on until it is to end, and is found by the next runtime', async () => {
  const kv = new KvStore(databaseAt());
  const supervise = (folder: string) => new ProcessSupervisor({ record: new RunningRecord(kv, folder) });
  const first = supervise('/company');
  const shell = { command: 'sh', args: ['-c', 'sleep 60 & echo $!'], owner: 'test', background: true };
  const lease = first.spawn(shell);
  const { value } = await createInterface(lease.child.stdout!)[Symbol.asyncIterator]().next();
  await lease.exited;
  const running = first.spawn({ ...sleeper, background: true });
  onTestFinished(() => first.killAll(0));
  const ofNobody = ['NO_SUCH_MARK='] as const;

  await supervise('/copy').endBackground(ofNobody);
  expect(living([Number(value)])).toHaveLength(1);
  expect(await supervise('/company').endBackground(ofNobody)).toBe(1);
  expect(living([Number(value), running.pid!])).toEqual([running.pid]);
});

test("what a turn's process leaves behind is ended", async () => {
  const { log, shell } = supervise();
  const { lease, pids } = await shell(`${stubbornTree} read line; exit 7`, { turn: true });
  lease.child.stdin?.end('\n');

  expect(await lease.exited).toBe(7);
  await expect.poll(() => living(pids), { timeout: 20_000 }).toEqual([]);
  expect(log.problems()).toEqual(['ended processes a CLI left behind']);
});

test.runIf(process.platform === 'linux')('a browser opened for the person lives on', async () => {
  const browser = join(tempFolder(), 'firefox');
  symlinkSync('/bin/sh', browser);
  const script = `sleep 60 & '${browser}' -c 'sleep 60 & echo $0 $$ $!; wait' $! & wait`;
  const { lease, pids } = await supervise().shell(script);
  lease.mayOpenBrowser();

  await lease.release();

  expect(living(pids)).toEqual(pids.slice(1));
});

test('a program that cannot be started ends its lease', async () => {
  const { supervisor } = supervise();
  const ended = vi.fn();
  supervisor.onEnd(ended);
  const lease = supervisor.spawn({ command: '/no/such/program', owner: 'test' });

  await lease.release();

  expect([await lease.exited, supervisor.leases(), ended.mock.calls.length]).toEqual([undefined, [], 1]);
});

test('the processes of a group run one after another, until their idle time or grace is over', async () => {
  const { supervisor } = supervise();
  const events: string[] = [];
  supervisor.onEnd(({ owner }) => events.push(`${owner} ended, ${supervisor.leases().length} left`));
  const alone = (owner: string, options?: Partial<LeaseOptions>) =>
    supervisor.spawnAlone({ ...sleeper, ...options, owner, group: 'g' });

  await Promise.all([
    alone('a', { idleMs: 20 }),
    alone('b').then((lease) => lease.releaseAfter(20)),
    alone('c').then((lease) => lease.release()),
  ]);

  expect(events).toEqual(['a ended, 0 left', 'b ended, 0 left', 'c ended, 0 left']);
});
