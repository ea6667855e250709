import type { RuntimeEvents } from '../../common/events.ts';
import { asObject } from '../../common/json.ts';
import type { EventBus } from './event-bus.ts';

const arrived = new WeakSet<object>();
let taken: ReadonlySet<unknown> | undefined;

/** Tells this PC's listeners of what was changed on another one. */
export function emitArrived<Name extends keyof RuntimeEvents>(
  { bus }: { bus: EventBus },
  event: Name,
  data: RuntimeEvents[Name] & object,
): void {
  arrived.add(data);
  bus.emit(event, data);
}

/**
 * Stores or tells what came of these records. Whichever service tells of one meanwhile, its event came from elsewhere; what
 * listeners then change is this PC's own.
 */
export function whileTaking<Result>(ids: ReadonlySet<unknown> | undefined, work: () => Result): Result {
  const before = taken;
  taken = ids;
  try {
    return work();
  } finally {
    taken = before;
  }
}

/** For the bus alone. */
export function tellListeners(data: unknown, tell: () => void): void {
  const { id, ids = [id] } = taken ? asObject(data) : {};
  if (Array.isArray(ids) && ids.length > 0 && ids.every((one) => taken?.has(one))) arrived.add(data as object);
  whileTaking(undefined, tell);
}

/**
 * Whether an event tells of a change made on another PC. What follows from it in shared records happens there: done
 * here as well, it would happen twice.
 */
export function cameFromElsewhere(data: object): boolean {
  return arrived.has(data);
}
