import { attempt } from '../../../../common/attempt.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { ManagedPaths, SessionKey } from './managed-paths.ts';
import { measureSettled } from './measure-tail.ts';

/** Finds a session's transcript; `known` is where it last was. */
type Locate = (account: Account, ref: string, known?: string) => Promise<string | undefined>;

export const untrustedSessionText =
  'This native session is not from the current managed-shell runtime. It must be rebuilt from the filtered Tamsel history.';

const maxRefsPerAccount = 1024;

/**
 * An engine resumes only native sessions that hold nothing but our own filtered turns.
 * No failure here reaches a turn: it costs the trust, and so a rebuild of the session.
 */
export class NativeSessionSeal {
  readonly #known = new Map<string, Set<string>>();
  /** Of overlapping seals of one session, only the one that stands here may write. */
  readonly #latest = new Map<string, Promise<void>>();
  readonly #running = new Set<Promise<void>>();

  constructor(
    private readonly engine: string,
    private readonly store: ManagedPaths | undefined,
    private readonly locate: Locate,
    private readonly settleMs = 300,
  ) {}

  opened(account: Account, ref: string): void {
    const key = this.#key(account, ref);
    this.#remember(account, ref);
    this.#latest.delete(key.join('\n'));
    attempt(() => this.store?.pending(key, this.store.transcript(key)));
  }

  /** After each turn. `reported` is the transcript that the CLI names: after a revert, Codex writes to a new one. */
  sealed(account: Account, ref: string, cliVersion?: string, reported?: string): Promise<void> {
    const { store } = this;
    this.#remember(account, ref);
    if (!store) return Promise.resolve();
    const key = this.#key(account, ref);
    const name = key.join('\n');
    const write = async () => {
      const path = await this.#find(account, ref, reported);
      const measure = path ? await measureSettled(path, this.settleMs) : undefined;
      if (this.#latest.get(name) !== seal) return;
      this.#latest.delete(name);
      if (path && measure) store.seal(key, path, measure, cliVersion);
      else store.pending(key, path);
    };
    const seal: Promise<void> = write()
      .catch(() => {})
      .finally(() => this.#running.delete(seal));
    this.#latest.set(name, seal);
    this.#running.add(seal);
    return seal;
  }

  async trusted(account: Account, ref: string): Promise<boolean> {
    if ((this.engine !== 'codex' && this.engine !== 'claude') || this.#known.get(account.id)?.has(ref)) return true;
    if (!this.store) return false;
    const path = await this.#find(account, ref);
    return !!path && this.store.warm(this.#key(account, ref), path).catch(() => false);
  }

  forget(account: Account, ref: string): void {
    const key = this.#key(account, ref);
    this.#known.get(account.id)?.delete(ref);
    this.#latest.delete(key.join('\n'));
    attempt(() => this.store?.remove(key));
  }

  async settled(): Promise<void> {
    while (this.#running.size > 0) await Promise.all(this.#running);
  }

  #key(account: Account, ref: string): SessionKey {
    return [this.engine, account.id, ref];
  }

  async #find(account: Account, ref: string, reported?: string): Promise<string | undefined> {
    try {
      return await this.locate(account, ref, reported ?? this.store?.transcript(this.#key(account, ref)));
    } catch {
      return undefined;
    }
  }

  #remember({ id }: Account, ref: string): void {
    const refs = this.#known.get(id) ?? new Set<string>();
    refs.delete(ref);
    this.#known.set(id, refs.add(ref));
    const [oldest] = refs;
    if (oldest !== undefined && refs.size > maxRefsPerAccount) refs.delete(oldest);
  }
}
