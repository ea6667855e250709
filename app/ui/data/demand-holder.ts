/** Runs `start` for the first holder and its stop function after the last. A holder lets go only once. */
export function demandHolder(start: () => () => void): () => () => void {
  const holders = new Set<symbol>();
  let stop = () => {};
  return () => {
    const holder = Symbol();
    if (holders.add(holder).size === 1) stop = start();
    return () => {
      if (holders.delete(holder) && holders.size === 0) stop();
    };
  };
}
