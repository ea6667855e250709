import { readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { attempt } from '../../../common/attempt.ts';
import { thisSystem } from '../../../machine/processes/process-system.ts';
import { listProcesses, withDescendants } from '../../../machine/processes/process-tree.ts';

const longestMs = 5000;
const pauseMs = 25;

/**
 * Until no browser has the profile, which would take over what begins there. That of an app which was killed takes a moment
 * to end by itself. One that was stopped or hangs never does, and its graphics use a whole core meanwhile: it is ended here.
 */
export async function freeProfile(profile: string): Promise<void> {
  const until = performance.now() + longestMs;
  for (let pid = holderOf(profile); pid !== undefined; pid = holderOf(profile)) {
    if (isStopped(pid) || performance.now() > until) {
      const family = withDescendants(await listProcesses(thisSystem), [pid]);
      for (const one of family) thisSystem.signal(one, 'SIGKILL');
    }
    await delay(pauseMs);
  }
}

/** Another program may have the id of a browser that has ended. */
function holderOf(profile: string): number | undefined {
  const holder = attempt(() => readlinkSync(join(profile, 'SingletonLock')));
  const pid = Number(holder?.split('-').at(-1));
  const command = pid ? (attempt(() => readFileSync(`/proc/${pid}/cmdline`, 'utf8')) ?? '') : '';
  return command.split('\0').includes(`--user-data-dir=${profile}`) ? pid : undefined;
}

function isStopped(pid: number): boolean {
  return /^State:\s+T/m.test(attempt(() => readFileSync(`/proc/${pid}/status`, 'utf8')) ?? '');
}
