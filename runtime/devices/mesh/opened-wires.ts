import type { LinkWire } from '../link/link-wire.ts';

export interface Way {
  /** How long the ways before it stay alone. */
  afterMs: number;
  open(): Promise<LinkWire>;
}

/**
 * The wires of several ways, in the order in which they open. Each way begins a moment after the one before, or at once
 * when that one fails: a dead address costs no more than that moment. Whoever stops asking has the rest closed.
 */
export async function* openedWires(
  ways: readonly Way[],
  onFailure: (error: unknown) => void,
): AsyncGenerator<LinkWire> {
  const opened: LinkWire[] = [];
  const waiting = [...ways];
  let latest: Way | undefined;
  let trying = 0;
  let isOver = false;
  let timer: NodeJS.Timeout | undefined;
  let news = () => {};

  const tryNext = () => {
    clearTimeout(timer);
    const way = waiting.shift();
    if (!way || isOver) return;
    trying++;
    latest = way;
    way
      .open()
      .then((wire) => (isOver ? wire.close() : opened.push(wire)), onFailure)
      .finally(() => {
        trying--;
        if (opened.length === 0 && (trying === 0 || way === latest)) tryNext();
        news();
      });
    if (waiting[0]) timer = setTimeout(tryNext, waiting[0].afterMs).unref();
  };

  try {
    tryNext();
    while (opened.length > 0 || trying > 0 || waiting.length > 0) {
      const wire = opened.shift();
      if (wire) yield wire;
      else
        await new Promise<void>((resolve) => {
          news = resolve;
          if (trying === 0) tryNext();
        });
    }
  } finally {
    isOver = true;
    clearTimeout(timer);
    for (const wire of opened) wire.close();
  }
}
