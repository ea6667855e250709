/** A path on this PC, or on the linked PC `device`. */
export type PathPlace = { path: string; device?: string };

/** Without whatever else a tab or an entry holds. */
export function pathPlaceOf({ path, device }: PathPlace): PathPlace {
  return device ? { path, device } : { path };
}

export function placeKey({ path, device = '' }: PathPlace): string {
  return `${device}\n${path}`;
}
