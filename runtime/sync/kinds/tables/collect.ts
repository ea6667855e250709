import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';

/** Gathers what one call from another device brings, and works on all of it once that is stored and told. */
export function collect(
  failure: string,
  work: (services: Services, ids: string[]) => void,
): (services: Services, id: string) => void {
  const waiting = new WeakMap<Services, Set<string>>();
  return (services, id) => {
    const gathered = waiting.get(services);
    if (gathered) {
      gathered.add(id);
      return;
    }
    const ids = new Set([id]);
    waiting.set(services, ids);
    queueMicrotask(() => {
      waiting.delete(services);
      if (services.db.isOpen) guarded(services.log, failure, () => work(services, [...ids]));
    });
  };
}
