import type { RuntimeEvents } from '../../common/events.ts';
import type { EventBus } from './event-bus.ts';

const arrived = new WeakSet<object>();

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
 * Whether an event tells of a change made on another PC. What follows from it in shared records happens there: done
 * here as well, it would happen twice.
 */
export function cameFromElsewhere(data: object): boolean {
  return arrived.has(data);
}
