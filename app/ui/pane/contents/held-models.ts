import { listen } from '../../controls/listen.ts';
import { desktopApi } from '../../foundation/hosts.ts';

/**
 * One model for each text that is edited, however many panes show it. A model that nobody shows stays for as long as
 * it has something unsaved, and the browser asks before it leaves the page with that.
 */
export class HeldModels<Model extends { readonly unsaved: boolean; close?(): void }> {
  readonly #entries = new Map<string, { model: Model; holders: number }>();
  #stopAsking?: () => void;
  #mayLeave = false;

  /** `keep` stores what is unsaved where it outlasts the page, and fails when it cannot. */
  constructor(private readonly keep: (model: Model) => Promise<void>) {
    addEventListener('pagehide', () => void this.#keepAll().catch(() => {}));
    // The desktop's window stays, out of sight, when this fails.
    desktopApi?.onPrepareRestart?.(async () => {
      await this.#keepAll();
      this.#mayLeave = true;
    });
  }

  get(key: string): Model | undefined {
    return this.#entries.get(key)?.model;
  }

  all(): Model[] {
    return [...this.#entries.values()].map(({ model }) => model);
  }

  hold(key: string, make: () => Model): { model: Model; release(): void } {
    const entry = this.#entries.get(key) ?? { model: make(), holders: 0 };
    this.#entries.set(key, entry);
    entry.holders++;
    this.#stopAsking ??= listen(window, 'beforeunload', (event) => {
      if (!this.#mayLeave && this.all().some(({ unsaved }) => unsaved)) event.preventDefault();
    });
    return {
      model: entry.model,
      release: () => {
        entry.holders--;
        this.#sweep();
      },
    };
  }

  async #keepAll(): Promise<void> {
    await Promise.all(this.all().map(this.keep));
  }

  #sweep(): void {
    for (const [key, { model, holders }] of this.#entries) {
      if (holders > 0 || model.unsaved) continue;
      this.#entries.delete(key);
      model.close?.();
    }
    if (this.#entries.size > 0) return;
    this.#stopAsking?.();
    this.#stopAsking = undefined;
  }
}
