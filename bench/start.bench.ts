import { spawnSync } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { medianTime, percentile, report } from './measure.ts';
import { residentMb, withBareServer, withRuntime } from './with-runtime.ts';

const runs = 9;
const restMs = 10_000;
const idleServer = `const s = require('node:http').createServer().listen(0, '127.0.0.1', () => console.log(s.address().port))`;

export async function run(): Promise<void> {
  const starts: number[] = [];
  for (let n = 0; n < runs; n++) {
    const began = performance.now();
    await withRuntime(() => starts.push(performance.now() - began));
  }
  report(
    'ms',
    { label: 'start on an empty folder until the first output line', value: percentile(starts, 50) },
    { label: 'node -e 0', value: await medianTime(runs, () => spawnSync(process.execPath, ['-e', '0'])) },
  );

  await withRuntime((runtime) =>
    withBareServer([idleServer], async (bare) => {
      await sleep(restMs);
      report(
        'MB',
        { label: 'memory at rest', value: residentMb(runtime.child.pid!) },
        { label: 'an idle node:http server', value: residentMb(bare.pid) },
      );
    }),
  );
}
