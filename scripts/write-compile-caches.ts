import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { errorText } from '../common/errors.ts';
import { minuteMs } from '../common/time/durations.ts';
import { heapLimit } from '../desktop/platform/node/start-runtime-child.ts';

/** Starts the built runtime on an empty folder, once as a person does and once as the desktop app does. */
export async function writeCompileCaches(node: string, runtimeDir: string): Promise<void> {
  await Promise.all([[], [heapLimit]].map((flags) => writeCache(node, flags, join(runtimeDir, 'write-cache.js'))));
}

async function writeCache(node: string, flags: string[], program: string): Promise<void> {
  const home = await mkdtemp(join(tmpdir(), 'tamsel-build-'));
  const company = ['--data', join(home, 'data'), '--workspace', join(home, 'workspace')];
  const args = [...flags, program, ...company, '--port', '0', '--peer', 'off', '--fake'];
  try {
    const env = { HOME: home, PATH: '', OSTREL_ADB: 'none' };
    await promisify(execFile)(node, args, { env, timeout: 2 * minuteMs, killSignal: 'SIGKILL' });
  } catch (error) {
    console.warn(`Starts will take longer: no compile cache was written. ${errorText(error)}`);
  } finally {
    await rm(home, { recursive: true, force: true });
  }
}
