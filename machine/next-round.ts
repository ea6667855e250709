interface Waiting {
  go(): void;
  isFirst: boolean;
}

const waiting: Waiting[] = [];
// Fake timers of a test must not stop what goes on beside it.
const later = setImmediate;

/**
 * For work that takes long or comes in crowds: what follows, up to the caller's next wait, has a round of the event
 * loop to itself. Node's own `setImmediate` runs all that wait in one round. `isFirst`: a person waits for it.
 * Anything may have changed meanwhile.
 */
export function nextRound(isFirst = false): Promise<void> {
  if (waiting.length === 0) later(pass);
  return new Promise((go) => {
    const place = isFirst ? waiting.findIndex((other) => !other.isFirst) : -1;
    waiting.splice(place < 0 ? waiting.length : place, 0, { go, isFirst });
  });
}

function pass(): void {
  waiting.shift()?.go();
  if (waiting.length > 0) later(pass);
}
