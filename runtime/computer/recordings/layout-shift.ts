import type { Edges } from './recording.ts';

export interface Shift {
  dx: number;
  dy: number;
}

export interface FoundShift extends Shift {
  /** How many of the recorded boxes are there. */
  matched: number;
}

const triedBoxes = 40;
const largestShift = 0.15;

/** How far a box may be off and still be the same, in pixels. */
export function boxTolerance(w: number, h: number): number {
  return Math.max(6, Math.round(0.015 * Math.min(w, h)));
}

export function isSameBox(recorded: Edges, now: Edges, { dx, dy }: Shift, tolerance: number): boolean {
  return (
    Math.abs(recorded[0] + dx - now[0]) <= tolerance &&
    Math.abs(recorded[1] + dy - now[1]) <= tolerance &&
    isSameSize(recorded, now, tolerance)
  );
}

/** The one way in which all boxes may have moved together: where most of them match, and the shortest of these. */
export function findLayoutShift(
  recorded: readonly Edges[],
  now: readonly Edges[],
  { w, h }: { w: number; h: number },
): FoundShift {
  const tolerance = boxTolerance(w, h);
  const near = boxesNear(now, tolerance);
  const count = (shift: Shift) =>
    recorded.filter((box) => near(box, shift).some((other) => isSameBox(box, other, shift, tolerance))).length;

  let best: FoundShift = { dx: 0, dy: 0, matched: count({ dx: 0, dy: 0 }) };
  const tried = new Set(['0 0']);
  for (const box of recorded.slice(0, triedBoxes)) {
    for (const other of now) {
      if (best.matched === recorded.length && best.dx === 0 && best.dy === 0) return best;
      if (!isSameSize(box, other, tolerance)) continue;
      const shift = { dx: Math.round(other[0] - box[0]), dy: Math.round(other[1] - box[1]) };
      const key = `${shift.dx} ${shift.dy}`;
      if (tried.has(key) || Math.abs(shift.dx) > largestShift * w || Math.abs(shift.dy) > largestShift * h) continue;
      tried.add(key);
      const found = { ...shift, matched: count(shift) };
      const isShorter = Math.hypot(found.dx, found.dy) < Math.hypot(best.dx, best.dy);
      if (found.matched > best.matched || (found.matched === best.matched && isShorter)) best = found;
    }
  }
  return best;
}

function isSameSize(one: Edges, other: Edges, tolerance: number): boolean {
  const [w, h] = [one[2] - one[0] - (other[2] - other[0]), one[3] - one[1] - (other[3] - other[1])];
  return Math.abs(w) <= tolerance && Math.abs(h) <= tolerance;
}

/** A window may have thousands of boxes, and each shift looks up hundreds. */
function boxesNear(boxes: readonly Edges[], tolerance: number) {
  const cell = (value: number) => Math.floor(value / (tolerance + 1));
  const cells = new Map<string, Edges[]>();
  for (const box of boxes) {
    const key = `${cell(box[0])} ${cell(box[1])}`;
    const inCell = cells.get(key);
    if (inCell) inCell.push(box);
    else cells.set(key, [box]);
  }
  return ([left, top]: Edges, { dx, dy }: Shift): Edges[] => {
    const [x, y] = [cell(left + dx), cell(top + dy)];
    const around = [-1, 0, 1].flatMap((i) => [-1, 0, 1].map((j) => cells.get(`${x + i} ${y + j}`) ?? []));
    return around.flat();
  };
}
