import { execFileSync } from 'node:child_process';
import { freemem } from 'node:os';
import type { HostMemory } from '../../../common/desktop/host-adapter.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { BackgroundValue, cachedFor } from './cached-values.ts';
import type { RamReading } from './ram-reading.ts';

/** Where the readings come from. */
interface MemorySources {
  platform: NodeJS.Platform;
  freeBytes(): number;
  readFile(path: string): string;
  run(command: string, args: string[]): string;
}

const cacheMs = 3_000;

const systemSources: MemorySources = {
  platform: process.platform,
  freeBytes: freemem,
  readFile: (path) => readFileSync(path, 'utf8'),
  run: (command, args) => execFileSync(command, args, { encoding: 'utf8', timeout: 2_000, stdio: 'pipe' }),
};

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
