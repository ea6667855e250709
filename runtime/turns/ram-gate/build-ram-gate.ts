import { execFile, execFileSync } from 'node:child_process';
import { freemem, totalmem } from 'node:os';
import { promisify } from 'node:util';
import type { HostMemory } from '../../../common/desktop/host-adapter.ts';
import { OstrelError } from '../../../common/errors.ts';
import { codingAgents } from '../../../common/models/coding-agents.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import type { Services } from '../../services.ts';
import { BackgroundValue, cachedFor } from './cached-values.ts';
import { RamGate } from './ram-gate.ts';
import { type RamReading, ramHeadroom } from './ram-reading.ts';
import type { BigProgram } from './ram-report.ts';

/** Where the readings come from. */
interface MemorySources {
  platform: NodeJS.Platform;
  freeBytes(): number;
  readFile(path: string): string;
  run(command: string, args: string[]): string;
}

const minBytes = 200 * mebibyte;
const maxPrograms = 3;

/** Ours and the system's: the person cannot close these. */
const ownAndSystem = new Set<string>([
  'tamsel',
  'tamsel helper',
  'tamsel helper (renderer)',
  'tamsel helper (gpu)',
  'tamseldesktopbroker',
  ...Object.values(codingAgents).map(({ program }) => program),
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

const cacheMs = 3_000;

const systemSources: MemorySources = {
  platform: process.platform,
  freeBytes: freemem,
  readFile: (path) => readFileSync(path, 'utf8'),
  run: (command, args) => execFileSync(command, args, { encoding: 'utf8', timeout: 2_000, stdio: 'pipe' }),
};

export function buildRamGate(services: Services): RamGate {
  const now = () => performance.now();
  const probe = new RamProbe(now, services.host.memory);
  const programs = new ProcessList(readProcessMemory, now);
  return new RamGate({
    enabled: () => services.settings.get().preferences.memoryAwareTurns,
    waitingForSplit: (splitId) => services.splits.waitingForSplit(splitId),
    read: () => probe.read(),
    headroom: ramHeadroom(totalmem()),
    now,
    schedule(recheck, ms) {
      const timer = unrefTimers.set(recheck, ms);
      return () => unrefTimers.clear(timer);
    },
    relieve: () => relieveRam(services),
    longWait: () => services.log.warn('turns wait long for memory – see the Memory line'),
    apps: () => programs.list(),
  });
}

/** Closes what nobody is using, and names it. One side's failure does not hold up the other. */
export async function relieveRam({ engines, host, log }: Services): Promise<string | undefined> {
  const released = await Promise.allSettled(engines.all().map(async (engine) => engine.releaseIdle?.()));
  const processes = released.reduce(
    (sum, result) => sum + (result.status === 'fulfilled' ? (result.value ?? 0) : 0),
    0,
  );
  const tabs = (await host.memory?.relieve().catch(() => undefined))?.tabs ?? 0;
  log.info('memory relief', { processes, tabs });
  const closed = [
    processes > 0 && countOf(processes, 'idle engine process', 'idle engine processes'),
    tabs > 0 && countOf(tabs, 'hidden browser page'),
  ];
  return closed.filter(Boolean).join(', ') || undefined;
}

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

function biggestPrograms(processes: BigProgram[]): BigProgram[] {
  const sums = new Map<string, number>();
  for (const { name, bytes } of processes) sums.set(name, (sums.get(name) ?? 0) + bytes);
  return Array.from(sums, ([name, bytes]) => ({ name, bytes }))
    .filter(({ name, bytes }) => bytes >= minBytes && !ownAndSystem.has(name.toLowerCase()))
    .sort((a, b) => b.bytes - a.bytes)
    .slice(0, maxPrograms);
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

/** Reads free memory, the Windows commit charge and the system's pressure signal. None of it ever fails. */
export class RamProbe {
  readonly available: () => number;
  readonly pressured: () => boolean;
  readonly #commit?: BackgroundValue<Pick<RamReading, 'commit' | 'commitLimit'>>;

  constructor(now: () => number, host?: HostMemory, sources = systemSources) {
    this.available =
      sources.platform === 'darwin' ? cachedFor(cacheMs, now, () => macFree(sources)) : sources.freeBytes;
    this.pressured = cachedFor(cacheMs, now, () => underPressure(sources));
    if (host && sources.platform === 'win32') this.#commit = new BackgroundValue(cacheMs, now, () => readCommit(host));
  }

  read(): RamReading {
    return { free: this.available(), pressured: this.pressured(), ...this.#commit?.get() };
  }
}

/** macOS keeps next to nothing free; inactive and speculative pages are as good. */
function macFree({ run, freeBytes }: MemorySources): number {
  try {
    const output = run('/usr/bin/vm_stat', []);
    const counts = [...output.matchAll(/^Pages (?:free|inactive|speculative):\s+(\d+)/gm)];
    const pages = counts.reduce((sum, match) => sum + Number(match[1]), 0);
    return pages * Number(/page size of (\d+) bytes/.exec(output)?.[1]) || freeBytes();
  } catch {
    return freeBytes();
  }
}

function underPressure({ platform, run, readFile }: MemorySources): boolean {
  try {
    if (platform === 'darwin')
      return Number(run('/usr/sbin/sysctl', ['-n', 'kern.memorystatus_vm_pressure_level'])) >= 4;
    return platform === 'linux' && Number(/^full avg10=([\d.]+)/m.exec(readFile('/proc/pressure/memory'))?.[1]) >= 10;
  } catch {
    return false;
  }
}

async function readCommit(host: HostMemory): Promise<Pick<RamReading, 'commit' | 'commitLimit'> | undefined> {
  const { swapTotalKb = 0, swapFreeKb = -1 } = await host.info();
  if (!Number.isFinite(swapTotalKb + swapFreeKb) || swapTotalKb <= 0 || swapFreeKb < 0) return undefined;
  return { commit: Math.min(swapTotalKb, swapFreeKb) * 1024, commitLimit: swapTotalKb * 1024 };
}
