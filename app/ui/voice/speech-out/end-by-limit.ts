/** Ends a line once: by `end`, or when its time is up. A browser or phone may never tell that a line is over. */
export function endByLimit(limitMs: number, onEnd: () => void): { end(): void; drop(): void } {
  let isOver = false;
  const timer = setTimeout(end, limitMs);
  function drop(): void {
    isOver = true;
    clearTimeout(timer);
  }
  function end(): void {
    if (isOver) return;
    drop();
    onEnd();
  }
  return { end, drop };
}
