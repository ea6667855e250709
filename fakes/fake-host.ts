import { randomBytes } from 'node:crypto';
import type { AppFacts, HostAdapter, HostNotice, PowerEvent } from '../common/desktop/host-adapter.ts';
import type { HostMedia } from '../common/desktop/host-media.ts';
import { seal, unseal } from '../runtime/storage/host/seal.ts';

/** One key for the process, as a keychain outlives the runtimes that use it. */
const keychainKey = randomBytes(32);

/** A desktop host inside the test's own process: it notes what it is asked, and the test sets what it answers. */
export class FakeHost implements HostAdapter {
  readonly keyHost = 'desktop';
  readonly ownWindow = true;
  readonly app: AppFacts;
  readonly notices: HostNotice[] = [];
  /** Every other request with an effect outside the runtime: its name, then its arguments. */
  readonly requests: [string, ...unknown[]][] = [];
  readonly awakeFor = new Set<{ reason: string }>();
  readonly #powerListeners = new Set<(event: PowerEvent) => void>();
  idle = 0;
  memoryInfo = { totalKb: 16_000_000, freeKb: 8_000_000, swapTotalKb: 24_000_000, swapFreeKb: 12_000_000 };
  hiddenTabs = 0;
  /** No decoders, until a test gives it some. */
  media?: HostMedia;

  constructor(app: Pick<AppFacts, 'dataDir' | 'resourcesDir'> & Partial<AppFacts>) {
    this.app = { version: '1.0.0', packaged: false, executable: process.execPath, pid: process.pid, ...app };
  }

  readonly memory = {
    info: async () => this.memoryInfo,
    relieve: async () => {
      const tabs = this.hiddenTabs;
      this.hiddenTabs = 0;
      return { tabs };
    },
  };

  readonly openExternal = this.#noted<[string]>('openExternal');
  readonly openPath = this.#noted<[string, boolean?]>('openPath');
  readonly extendBoot = this.#noted<[string]>('extendBoot');
  readonly setBadge = this.#noted<[{ count: number }]>('setBadge');
  readonly install = this.#noted<[string]>('install');
  readonly repairRelaunch = this.#noted<[]>('repairRelaunch');
  readonly repairFresh = this.#noted<[number?]>('repairFresh');
  readonly repairBringBack = this.#noted<[number]>('repairBringBack');

  openCompany: HostAdapter['openCompany'] = async (company) => {
    this.requests.push(['openCompany', company]);
    return { ok: true, id: company.id };
  };

  removeCompany: HostAdapter['removeCompany'] = async (company) => {
    this.requests.push(['removeCompany', company]);
    return { ok: true };
  };

  async encrypt(text: string): Promise<Uint8Array> {
    return seal(keychainKey, text);
  }

  async decrypt(sealed: Uint8Array): Promise<string> {
    return unseal(keychainKey, sealed);
  }

  async notify(notice: HostNotice): Promise<boolean> {
    this.notices.push(notice);
    return true;
  }

  async idleSeconds(): Promise<number> {
    return this.idle;
  }

  keepAwake(reason: string): () => void {
    const hold = { reason };
    this.awakeFor.add(hold);
    return () => void this.awakeFor.delete(hold);
  }

  onPower(listener: (event: PowerEvent) => void): () => void {
    this.#powerListeners.add(listener);
    return () => void this.#powerListeners.delete(listener);
  }

  emitPower(event: PowerEvent): void {
    for (const listener of this.#powerListeners) listener(event);
  }

  #noted<Args extends unknown[]>(name: string): (...args: Args) => Promise<void> {
    return async (...args) => void this.requests.push([name, ...args]);
  }
}
