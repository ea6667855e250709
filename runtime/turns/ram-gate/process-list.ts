import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { BackgroundValue } from './cached-values.ts';
import type { BigProgram } from './ram-report.ts';

const minBytes = 200 * mebibyte;
const maxPrograms = 3;

/** Ours and the system's: the person cannot close these. */
const ownAndSystem = new Set([
  'tamsel',
  'tamsel helper',
  'tamsel helper (renderer)',
  'tamsel helper (gpu)',
  'tamseldesktopbroker',
  'claude',
  'codex',
  'system',
  'registry',
  'memory compression',
  'secure system',
  'svchost',
  'dwm',
  'csrss',
  'lsass',
  'services',
  'wininit',
  'winlogon',
  'smss',
  'fontdrvhost',
  'msmpeng',
  'searchhost',
  'explorer',
  'systemd',
  'kernel_task',
  'launchd',
  'windowserver',
]);

/** The other programs that hold the most memory, read in the background. */
export class ProcessList {
  readonly #biggest: BackgroundValue<BigProgram[]>;

  constructor(read: () => Promise<BigProgram[]>, now: () => number, intervalMs = 60_000) {
    this.#biggest = new BackgroundValue(intervalMs, now, async () => biggestPrograms(await read()));
  }

  list(): BigProgram[] | undefined {
    const programs = this.#biggest.get();
    return programs?.length ? programs : undefined;
  }
}

export async function readProcessMemory(platform = process.platform, run = runLister): Promise<BigProgram[]> {
  const windows = platform === 'win32';
  try {
    const output = await (windows ? run('tasklist.exe', ['/fo', 'csv', '/nh']) : run('ps', ['-axo', 'rss=,comm=']));
    return output.split(/\r?\n/).flatMap((line) => (windows ? readTasklistLine(line) : readPsLine(line)) ?? []);
  } catch (cause) {
    throw new OstrelError('unavailable', 'The process list could not be read.', { cause });
  }
}

async function runLister(command: string, args: string[]): Promise<string> {
  const options = { timeout: 10_000, maxBuffer: 4 * mebibyte, windowsHide: true };
  return (await promisify(execFile)(command, args, options)).stdout;
}

function readTasklistLine(line: string): BigProgram | undefined {
  const [name, ...rest] = Array.from(line.matchAll(/"([^"]*)"/g), (match) => match[1]);
  if (!name || rest.length < 4) return undefined;
  return { name: name.replace(/\.exe$/i, ''), bytes: Number(rest.at(-1)?.replace(/\D/g, '')) * 1024 };
}

function readPsLine(line: string): BigProgram | undefined {
  const [, kilobytes, name] = /^(\d+)\s+(?:.*\/)?(.+)$/.exec(line.trim()) ?? [];
  return name ? { name, bytes: Number(kilobytes) * 1024 } : undefined;
}

function biggestPrograms(processes: BigProgram[]): BigProgram[] {
  const sums = new Map<string, number>();
  for (const { name, bytes } of processes) sums.set(name, (sums.get(name) ?? 0) + bytes);
  return Array.from(sums, ([name, bytes]) => ({ name, bytes }))
    .filter(({ name, bytes }) => bytes >= minBytes && !ownAndSystem.has(name.toLowerCase()))
    .sort((a, b) => b.bytes - a.bytes)
    .slice(0, maxPrograms);
}
