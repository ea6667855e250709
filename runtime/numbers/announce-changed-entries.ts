import type { NumberedList } from '../../common/records/numbers.ts';
import type { EventBus } from '../storage/event-bus.ts';
import type { Numbers } from './numbers.ts';

/**
 * An entry of the numbers lists repeats what the record of its user or device says: a name, a title, who leads whom.
 * Other PCs get the entry by itself, so a change of the record is announced as one of the entry too.
 */
export function announceChangedEntries(numbers: Numbers, bus: EventBus): void {
  const read = (list: NumberedList) => {
    const entries = list === 'users' ? numbers.users() : numbers.devices({ withRemoved: true });
    return new Map(entries.map((entry) => [entry.n, JSON.stringify(entry)]));
  };
  const known = { users: read('users'), devices: read('devices') };
  const lookAgain = (list: NumberedList) => {
    const before = known[list];
    known[list] = read(list);
    // Whoever gives a number announces the new entry.
    const changed = [...known[list]].filter(([n, entry]) => before.has(n) && before.get(n) !== entry);
    for (const [n] of changed) bus.emit('numbers.changed', { list, n });
  };

  for (const event of ['agent.upserted', 'person.upserted', 'person.removed', 'settings.updated'] as const) {
    bus.on(event, () => lookAgain('users'));
  }
  bus.on('device.upserted', ({ id }) => {
    const entry = numbers.deviceByRef(id);
    const now = JSON.stringify(entry);
    // One that came with another PC's lists isn't known here yet, and this may be its first change.
    if (!entry || known.devices.get(entry.n) === now) return;
    known.devices.set(entry.n, now);
    bus.emit('numbers.changed', { list: 'devices', n: entry.n });
  });
  bus.on('numbers.changed', ({ list, n }) => {
    if (known[list].has(n)) return;
    const entry = list === 'users' ? numbers.user(n) : numbers.device(n);
    if (entry) known[list].set(n, JSON.stringify(entry));
  });
}
