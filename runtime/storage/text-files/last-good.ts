import { isDeepStrictEqual } from 'node:util';
import type { Clock } from '../../../common/time/clock.ts';
import type { KvStore } from '../kv-store.ts';
import type { ValueMemory } from './open-file.ts';

/** In the database, where a crash that spoils the file cannot reach it. */
export function lastGood({ kv, clock }: { kv: KvStore; clock: Clock }, label: string): ValueMemory {
  const place = ['last-good-files', label] as const;
  return {
    recall: () => kv.get(...place),
    keep(value) {
      if (!isDeepStrictEqual(kv.get(...place), value)) kv.set(...place, value, clock.now());
    },
  };
}
