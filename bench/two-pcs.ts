import { setTimeout as sleep } from 'node:timers/promises';
import type { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { report, timeOf } from './measure.ts';
import { withRuntimeOn } from './with-runtime.ts';

const addresses = ['127.9.1.1', '127.9.1.2'];

/** One of two PCs that find each other. */
export function withPc<Result>(
  data: string,
  at: 0 | 1,
  work: (pc: RuntimeProcess) => Promise<Result>,
): Promise<Result> {
  const env = { OSTREL_DISCOVERY_TARGETS: [addresses[at], addresses[1 - at]].join() };
  return withRuntimeOn(
    data,
    async (pc) => {
      await pc.call('settings.update', {
        profile: { name: 'Dana', company: 'Acme' },
        devices: { peerPort: 0 },
        onboarding: { completed: true, step: 'done' },
      });
      await until(async () => (await pc.call('remote.state')).self.findable);
      return work(pc);
    },
    { env, peer: 'lan' },
  );
}

/** The laptop joins the company of the other PC, whose records then begin to come. */
export async function join(home: RuntimeProcess, laptop: RuntimeProcess): Promise<void> {
  const { myId } = (await home.call('remote.state')).self;
  await laptop.call('remote.connect', { code: myId });
  const [request] = (await home.call('remote.state')).incoming;
  await home.call('remote.decide', { id: request?.id, accept: true, name: 'Laptop' });
  await until(async () => (await laptop.call('remote.state')).outgoing?.status === 'compare');
  await laptop.call('remote.confirm');
}

export async function until(check: () => unknown): Promise<void> {
  while (!(await check())) await sleep(5);
}

export const aim = (value: number) => ({ label: 'the aim', value });

/** The milliseconds of `work`, during which both PCs, the old one first, are asked something else again and again. */
export async function timeWithWaits(
  pcs: readonly [RuntimeProcess, RuntimeProcess],
  work: () => Promise<void>,
): Promise<{ value: number; reportWaits(names?: [string, string]): void }> {
  let isOver = false;
  const longestWait = async (pc: RuntimeProcess) => {
    let client = await pc.connect();
    // A page begins anew when ids have moved.
    const ask = () =>
      client.call('devices.list').catch(async () => {
        client = await pc.connect();
        await client.call('devices.list');
      });
    let longest = 0;
    while (!isOver) {
      longest = Math.max(longest, await timeOf(ask));
      await sleep(25);
    }
    return longest;
  };
  const waits = Promise.all(pcs.map(longestWait));
  const value = await timeOf(work);
  isOver = true;
  const longest = await waits;
  const reportWaits = (names = ['the old one', 'the new PC']) => {
    for (const [at, value] of longest.entries())
      report('ms', { label: `the longest wait for ${names[at]}`, value }, aim(100));
  };
  return { value, reportWaits };
}
