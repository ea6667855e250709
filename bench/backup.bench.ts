import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { mebibyte } from '../common/sizes.ts';
import type { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { fillBigCompany } from './big-company.ts';
import { percentile, report, timeOf } from './measure.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';

const stored = { files: 2000, bytes: mebibyte / 2 };
const program = promisify(execFile);

/** 100,000 lines and 1 GB of files, backed up, staged and restored while the company is used. */
export async function run(): Promise<void> {
  await withFolder(async (folder) => {
    const data = join(folder, 'company');
    const backup = join(folder, 'backup');
    await withRuntimeOn(data, async (runtime) => {
      const chatId = runtime.withData((db) => fillBigCompany(db).chats[1] ?? '');
      fillBlobs(join(data, 'blobs'));
      const read = () => runtime.call('messages.list', { conversationId: chatId });
      // Whoever copies first also reads from the disk.
      await bareCopy(data, join(folder, 'first'));
      await program('sync');
      const bare = await timeOf(() => bareCopy(data, join(folder, 'bare')));
      const atRest = await waitsDuring(read, () => sleep(3000));

      for (const [label, work] of Object.entries({
        'back up 100,000 lines and 1 GB': () => runtime.call('system.backup', { dir: backup }),
        'check the backup for a restore': () => runtime.call('system.restore', { path: backup }),
      })) {
        // Nobody waits for what the copy before has left to write.
        await program('sync');
        let ms = 0;
        const waits = await waitsDuring(read, async () => void (ms = await timeOf(work)));
        report('ms', { label, value: ms }, { label: 'cp -r', value: bare });
        for (const [name, percent] of Object.entries({ median: 50, slowest: 100 })) {
          const during = { label: `${name} of ${waits.length} calls meanwhile`, value: percentile(waits, percent) };
          report('ms', during, { label: 'at rest', value: percentile(atRest, percent) });
        }
      }
      await runtime.stop();
      const start = await timeOf(() => withRuntimeOn(data, restored));
      report('ms', { label: 'start that restores it', value: start }, { label: 'cp -r', value: bare });
    });
  });
}

async function restored(runtime: RuntimeProcess): Promise<void> {
  const { last } = await runtime.call('system.restoreStatus');
  if (!last?.ok) throw new Error(`The backup was not restored: ${last?.error}`);
}

function fillBlobs(folder: string): void {
  for (let n = 0; n < stored.files; n++) {
    const name = n.toString(16).padStart(64, '0');
    mkdirSync(join(folder, name.slice(-2)), { recursive: true });
    writeFileSync(join(folder, name.slice(-2), name), randomBytes(stored.bytes));
  }
}

async function bareCopy(data: string, target: string): Promise<void> {
  mkdirSync(target);
  await program('cp', ['-r', join(data, 'blobs'), join(data, 'ostrel.db'), join(data, 'agents'), target]);
}

async function waitsDuring(call: () => Promise<unknown>, work: () => Promise<unknown>): Promise<number[]> {
  const waits: number[] = [];
  let done = false;
  const working = work().finally(() => (done = true));
  for (; !done; await sleep(20)) waits.push(await timeOf(call));
  await working;
  return waits;
}
