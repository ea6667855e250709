import { readFile } from 'node:fs/promises';
import { dropUndefined } from '../../../../common/columns.ts';
import type { HostMemory } from '../../../../common/desktop/host-adapter.ts';

/** As the kernel tells it. What caches would give back counts as free. */
export async function readMemory(file = '/proc/meminfo'): ReturnType<HostMemory['info']> {
  const text = await readFile(file, 'utf8');
  const read = (name: string) => {
    const [, kilobytes] = new RegExp(`^${name}:\\s+(\\d+) kB$`, 'm').exec(text) ?? [];
    return kilobytes === undefined ? undefined : Number(kilobytes);
  };
  const totalKb = read('MemTotal');
  const freeKb = read('MemAvailable') ?? read('MemFree');
  if (totalKb === undefined || freeKb === undefined) throw new Error('The system tells nothing of its memory.');
  return dropUndefined({ totalKb, freeKb, swapTotalKb: read('SwapTotal'), swapFreeKb: read('SwapFree') });
}
