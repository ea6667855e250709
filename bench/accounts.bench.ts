import { setTimeout as sleep } from 'node:timers/promises';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { percentile, report } from './measure.ts';
import { withFolder } from './with-runtime.ts';

const runs = 9;
const accountCount = 20;

export function run(): Promise<void> {
  return withFolder((empty) =>
    withFolder(async (unreachable) => {
      await startMs(empty);
      await startMs(unreachable, addUnreachableServers);
      // Taken in turns, so that the machine's load weighs on both alike.
      const [withAccounts, without]: [number[], number[]] = [[], []];
      for (let n = 0; n < runs; n++) {
        withAccounts.push(await startMs(unreachable));
        without.push(await startMs(empty));
      }
      report(
        'ms',
        { label: `start with ${accountCount} unreachable accounts`, value: percentile(withAccounts, 50) },
        { label: "an empty company's", value: percentile(without, 50) },
      );
    }),
  );
}

async function startMs(data: string, work?: (runtime: RuntimeProcess) => Promise<void>): Promise<number> {
  const began = performance.now();
  const runtime = await RuntimeProcess.start({ data, fake: false });
  const ms = performance.now() - began;
  try {
    await work?.(runtime);
    return ms;
  } finally {
    await runtime.stop();
  }
}

async function addUnreachableServers(runtime: RuntimeProcess): Promise<void> {
  for (let n = 0; n < accountCount; n++) {
    await runtime.call('accounts.add', { provider: 'ollama', baseUrl: `http://127.0.0.1:1/${n}/v1` });
  }
  while ((await runtime.call('accounts.list')).some(({ state }) => state === 'unknown')) await sleep(200);
}
