import type { JsonObject } from '../json.ts';

/** A person's timer to-do that comes again each time it is done. */
export function todoRepeats(widget: JsonObject | undefined): boolean {
  return widget?.type === 'timer' && (widget.repeat ?? '') !== '';
}
