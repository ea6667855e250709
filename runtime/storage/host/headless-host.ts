import { existsSync, readdirSync } from 'node:fs';
import { dirname, join, posix, win32 } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { AppFacts, HostAdapter, HostNotice, PowerEvent } from '../../../common/desktop/host-adapter.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { runSystemTool, thisSystem } from '../../../machine/processes/process-system.ts';
import { spawnProcess } from '../../../machine/processes/spawn-process.ts';
import { loadRuntimeKey } from './runtime-key.ts';
import { seal, unseal } from './seal.ts';
import { StayAwake } from './stay-awake.ts';

const linuxSupplies = '/sys/class/power_supply';

interface HeadlessOptions {
  dataDir: string;
  resourcesDir: string;
  version: string;
  onNotify?(notice: HostNotice): void;
}

/** The host of a runtime started from the command line: no screen, and nobody at the keyboard. */
export class HeadlessHost implements HostAdapter {
  readonly keyHost = 'node';
  readonly ownWindow = false;
  readonly app: AppFacts;
  readonly #key: Buffer;
  readonly #power = new PowerSource();
  readonly #awake = new StayAwake();

  constructor(private readonly options: HeadlessOptions) {
    const { dataDir, resourcesDir, version } = options;
    this.app = { version, packaged: false, resourcesDir, dataDir, executable: process.execPath };
    this.#key = loadRuntimeKey(dataDir);
  }

  async encrypt(text: string): Promise<Uint8Array> {
    return seal(this.#key, text);
  }

  async decrypt(sealed: Uint8Array): Promise<string> {
    return unseal(this.#key, sealed);
  }

  async notify(notice: HostNotice): Promise<boolean> {
    this.options.onNotify?.(notice);
    return false;
  }

  async openExternal(address: string): Promise<void> {
    startOpener(addressOpener(address));
  }

  async openPath(path: string, reveal = false): Promise<void> {
    const target = reveal ? dirname(path) : path;
    if (existsSync(target)) startOpener(pathOpener(target));
  }

  onPower(listener: (event: PowerEvent) => void): () => void {
    return this.#power.listen(listener);
  }

  async idleSeconds(): Promise<number> {
    return 3600;
  }

  keepAwake(reason: string, onLost: (why: string) => void = () => {}): () => void {
    return this.#awake.hold(reason, onLost);
  }
}

/** The command that opens something in the person's own program. */
interface Opener {
  command: string;
  args: string[];
  verbatim?: boolean;
}

export function addressOpener(address: string, platform = process.platform, env = process.env): Opener | undefined {
  const url = tryParseUrl(address);
  const schemes = platform === 'win32' ? ['http:', 'https:'] : ['http:', 'https:', 'mailto:'];
  if (!url || !schemes.includes(url.protocol)) return undefined;
  const target = url.href.replaceAll(' ', '%20').replaceAll('"', '%22');
  if (platform !== 'win32') return posixOpener(target, platform);
  const system32 = win32.join(windowsFolder(env), 'System32');
  return {
    command: win32.join(system32, 'rundll32.exe'),
    args: [`${win32.join(system32, 'url.dll')},FileProtocolHandler`, target],
  };
}

export function pathOpener(path: string, platform = process.platform, env = process.env): Opener | undefined {
  if (platform !== 'win32') return posix.isAbsolute(path) ? posixOpener(path, platform) : undefined;
  if (!win32.isAbsolute(path) || path.includes('"')) return undefined;
  return {
    command: win32.join(windowsFolder(env), 'explorer.exe'),
    args: [`"${win32.normalize(path)}"`],
    verbatim: true,
  };
}

/** Neither waited for nor reported on: a person who sees nothing open tries again. */
function startOpener(opener: Opener | undefined): void {
  if (!opener) return;
  try {
    const options = { stdio: 'ignore', detached: true, windowsVerbatimArguments: opener.verbatim } as const;
    spawnProcess(opener.command, opener.args, options)
      .on('error', () => {})
      .unref();
  } catch {
    // Some failures to start are thrown instead of emitted.
  }
}

function posixOpener(target: string, platform: NodeJS.Platform): Opener {
  return { command: platform === 'darwin' ? 'open' : 'xdg-open', args: [target] };
}

function windowsFolder(env: NodeJS.ProcessEnv): string {
  return env.SystemRoot || 'C:\\Windows';
}

/** Tells when this computer goes on battery, and back. */
class PowerSource {
  readonly #listeners = new Set<(event: PowerEvent) => void>();
  #timer?: NodeJS.Timeout;
  #event: PowerEvent = 'ac';

  constructor(private readonly readsBattery = isOnBattery) {}

  listen(listener: (event: PowerEvent) => void): () => void {
    this.#listeners.add(listener);
    this.#timer ??= setInterval(() => void this.#look(), minuteMs).unref();
    if (this.#event === 'ac') void this.#look();
    else queueMicrotask(() => listener(this.#event));
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size > 0) return;
      clearInterval(this.#timer);
      this.#timer = undefined;
    };
  }

  async #look(): Promise<void> {
    const event = (await this.readsBattery()) ? 'battery' : 'ac';
    if (event === this.#event) return;
    this.#event = event;
    for (const listener of this.#listeners) attempt(() => listener(event));
  }
}

/** False where the system does not say. */
async function isOnBattery(): Promise<boolean> {
  if (process.platform === 'darwin')
    return (await runSystemTool(thisSystem, 'pmset', ['-g', 'batt']))?.includes("'Battery Power'") ?? false;
  return process.platform === 'linux' && suppliesAreOff(linuxSupplies);
}

/** Whether the computer has a mains supply, and none gives power. */
export function suppliesAreOff(folder: string): boolean {
  const read = (supply: string, file: string) =>
    attempt(() => readFileSync(join(folder, supply, file), 'utf8').trim()) ?? '';
  const supplies = (attempt(() => readdirSync(folder)) ?? []).filter((supply) =>
    ['Mains', 'USB'].includes(read(supply, 'type')),
  );
  return supplies.length > 0 && supplies.every((supply) => read(supply, 'online') === '0');
}
