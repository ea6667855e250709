import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';

const perHour = 2;

/** Whether the runtime may start again by itself; if so, that is noted. */
export function takeAutoRetry(dataDir: string, now: number): boolean {
  const file = join(dataDir, 'boot-auto-retry.json');
  const noted = readJsonFile(file);
  const recent = (Array.isArray(noted) ? noted : []).filter((at) => typeof at === 'number' && at > now - hourMs);
  if (recent.length >= perHour) return false;
  attempt(() => writeFileSync(file, `${JSON.stringify([...recent, now])}\n`, { mode: 0o600 }));
  return true;
}
