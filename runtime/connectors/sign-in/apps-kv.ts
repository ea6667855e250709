import type { Clock } from '../../../common/time/clock.ts';
import type { KvStore } from '../../storage/kv-store.ts';

const namespace = 'apps';

/** What the connected apps keep between starts. */
export class AppsKv {
  constructor(
    private readonly kv: KvStore,
    private readonly clock: Clock,
  ) {}

  get<T = unknown>(key: string): T | undefined {
    return this.kv.get<T>(namespace, key);
  }

  set(key: string, value: unknown): void {
    this.kv.set(namespace, key, value, this.clock.now());
  }

  delete(key: string): void {
    this.kv.delete(namespace, key);
  }

  /** Several changes, of which a crash leaves all or none. */
  together(work: () => void): void {
    this.kv.together(work);
  }

  /** In key order. */
  keys(prefix = ''): string[] {
    return this.kv.list(namespace, prefix).map(({ key }) => key);
  }
}
