import type { Preferences, Settings } from '../../common/settings/settings.ts';
import type { RuntimeClient } from '../runtime/runtime-client.ts';

type Listener = (settings: Settings, before: Settings | undefined) => void;

export type WatchedPreference = (typeof watched)[number];
const watched = ['theme', 'openAtLogin', 'autoDownloadUpdates'] as const satisfies (keyof Preferences)[];

/** The company's settings as the desktop process knows them. The runtime owns them. */
export class SettingsMirror {
  readonly #listeners = new Set<Listener>();
  #started = false;
  #current?: Settings;

  constructor(private readonly rpc: Pick<RuntimeClient, 'call' | 'on' | 'subscribe'>) {}

  get current(): Settings | undefined {
    return this.#current;
  }

  onChange(listener: Listener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** At every start of the runtime. */
  async start(): Promise<void> {
    if (!this.#started) {
      this.#started = true;
      this.rpc.on('settings.updated', (settings) => this.#set(settings));
      await this.rpc.subscribe('system');
    }
    this.#set(await this.rpc.call('settings.get'));
  }

  #set(settings: Settings): void {
    if (!settings?.preferences) return;
    const before = this.#current;
    this.#current = settings;
    for (const listener of [...this.#listeners]) {
      try {
        listener(settings, before);
      } catch {
        // One listener's failure is not the others'.
      }
    }
  }
}

/** At first all of them. */
export function preferenceChanges(settings: Settings, before: Settings | undefined): WatchedPreference[] {
  return watched.filter((name) => !before || settings.preferences[name] !== before.preferences[name]);
}
