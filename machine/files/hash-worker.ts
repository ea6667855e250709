import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { constants, setPriority } from 'node:os';
import { parentPort } from 'node:worker_threads';
import { attempt } from '../../common/attempt.ts';
import { mebibyte } from '../../common/sizes.ts';

// On Linux this holds for the thread alone: what somebody waits for goes before it.
if (process.platform === 'linux') attempt(() => setPriority(constants.priority.PRIORITY_BELOW_NORMAL));

const window = Buffer.allocUnsafe(mebibyte);

parentPort?.on('message', (path: string) => parentPort?.postMessage(attempt(() => sha256(path))));

function sha256(path: string): string {
  const file = openSync(path, 'r');
  try {
    const hash = createHash('sha256');
    for (let length = readSync(file, window); length > 0; length = readSync(file, window))
      hash.update(window.subarray(0, length));
    return hash.digest('hex');
  } finally {
    closeSync(file);
  }
}
