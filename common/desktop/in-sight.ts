import type { Box, SeenWindow } from './hands.ts';

/** The places in these windows that nothing lies over. `windows`: the upper ones first. */
export function placesInSight<Window extends Pick<SeenWindow, 'hides'>>(
  windows: readonly Window[],
  placesIn: (window: Window) => Box[],
): Box[] {
  const above: Box[] = [];
  return windows.flatMap((window) => {
    const places = placesIn(window).flatMap((place) => partsBeside(place, above));
    above.push(...(window.hides ?? []));
    return places;
  });
}

/** What these areas leave of a place. */
export function partsBeside(place: Box, areas: readonly Box[]): Box[] {
  return areas.reduce((parts, area) => parts.flatMap((part) => cutOut(part, area)), [place]);
}

export function doOverlap(one: Box, other: Box): boolean {
  return [0, 1].every((side) => {
    const [start = 0, length = 0, otherStart = 0, otherLength = 0] = [
      one[side],
      one[side + 2],
      other[side],
      other[side + 2],
    ];
    return start < otherStart + otherLength && otherStart < start + length;
  });
}

function cutOut(place: Box, area: Box): Box[] {
  if (!doOverlap(place, area)) return [place];
  const [x, y, width, height] = place;
  const [left, right] = [Math.max(x, area[0]), Math.min(x + width, area[0] + area[2])];
  const [top, bottom] = [Math.max(y, area[1]), Math.min(y + height, area[1] + area[3])];
  const parts: Box[] = [
    [x, y, width, top - y],
    [x, top, left - x, bottom - top],
    [right, top, x + width - right, bottom - top],
    [x, bottom, width, y + height - bottom],
  ];
  return parts.filter(([, , wide, high]) => wide > 0 && high > 0);
}
