interface Added {
  n?: number;
  /** The number of the device that brought it in. */
  addedBy?: number;
}

/** What the devices with those numbers brought in, and what that brought in itself. */
export function broughtInBy<Device extends Added>(devices: readonly Device[], makers: readonly number[]): Device[] {
  const found = new Set<Device>();
  const known = new Set(makers);
  for (let next = known; next.size > 0; ) {
    const added = devices.filter(({ n, addedBy = 0 }) => next.has(addedBy) && n !== undefined && !known.has(n));
    next = new Set(added.flatMap(({ n }) => n ?? []));
    for (const n of next) known.add(n);
    for (const device of added) found.add(device);
  }
  return [...found];
}
