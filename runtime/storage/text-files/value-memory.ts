import { isDeepStrictEqual } from 'node:util';
import type { Clock } from '../../../common/time/clock.ts';
import type { KvStore } from '../kv-store.ts';
import type { ValueMemory } from './open-file.ts';

/** Keeps a file's last good value in the database, where a crash that spoils the file cannot reach it. */
export function valueMemory(kv: Pick<KvStore, 'get' | 'set'>, clock: Clock, file: string): ValueMemory {
  const place = ['last-good-files', file] as const;
  return {
    recall: () => kv.get(...place),
    keep(value) {
      if (!isDeepStrictEqual(kv.get(...place), value)) kv.set(...place, value, clock.now());
    },
  };
}
