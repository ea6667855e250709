// Runs the tests of a script in package.json: `tsx scripts/test-for-ci.ts test:page`. On a busy machine, a program or the
// browser can be too slow once, so files that failed are run again when all others are done. By hand, nothing has a second
// try.

import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** So many fail by no slowness. */
const mostFiles = 20;

const [script = 'test'] = process.argv.slice(2);
const list = join(tmpdir(), `failed-test-files-${process.pid}.json`);

function run(...args: string[]): boolean {
  const env = { ...process.env, LIST_FAILED_FILES: list };
  return spawnSync('npm', ['run', script, '--', ...args], { env, stdio: 'inherit' }).status === 0;
}

function passes(): boolean {
  if (run()) return true;
  // Without the list, the run itself broke.
  const failed: string[] = existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : [];
  if (failed.length === 0 || failed.length > mostFiles) return false;
  console.error(`\nFAILED ONCE, and run again alone:\n${failed.join('\n')}\n`);
  const isFine = run('--maxWorkers=1', ...failed);
  console.error(`\n${isFine ? 'PASSED AT THE SECOND TRY' : 'FAILED AGAIN'}, of ${script}:\n${failed.join('\n')}\n`);
  return isFine;
}

try {
  process.exitCode = passes() ? 0 : 1;
} finally {
  rmSync(list, { force: true });
}
