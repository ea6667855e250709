import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';

export type CollectNeeds = Pick<
  Services,
  | 'clock'
  | 'log'
  | 'db'
  | 'kv'
  | 'bus'
  | 'numbers'
  | 'pcs'
  | 'agents'
  | 'chats'
  | 'delivery'
  | 'notifications'
  | 'tasks'
>;

/** Gathers what one call from another device brings, and works on all of it once that is stored and told. */
export function collect<Item>(
  failure: string,
  work: (services: CollectNeeds, items: Item[]) => void,
): (services: CollectNeeds, item: Item) => void {
  const waiting = new WeakMap<object, Item[]>();
  return (services, item) => {
    const gathered = waiting.get(services);
    if (gathered) {
      gathered.push(item);
      return;
    }
    const items = [item];
    waiting.set(services, items);
    queueMicrotask(() => {
      waiting.delete(services);
      if (services.db.isOpen) guarded(services.log, failure, () => work(services, items));
    });
  };
}
