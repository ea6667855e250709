import { isDeepStrictEqual } from 'node:util';
import type { Services } from '../../services.ts';
import type { ValueMemory } from './open-file.ts';

/** In the database, where a crash that spoils the file cannot reach it. */
export function lastGood({ kv, clock }: Pick<Services, 'kv' | 'clock'>, label: string): ValueMemory {
  const place = ['last-good-files', label] as const;
  return {
    recall: () => kv.get(...place),
    keep(value) {
      if (!isDeepStrictEqual(kv.get(...place), value)) kv.set(...place, value, clock.now());
    },
  };
}
