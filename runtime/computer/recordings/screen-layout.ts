import type { InputRecording, RecordedBox, RecordedElement } from '../../security/secrets/input-recording.ts';

/** What a device shows now, in pixels. */
export interface ScreenNow {
  w: number;
  h: number;
  rotation?: number;
  app?: string;
  locked?: boolean;
  title?: string;
  /** Its layout could be read. */
  readable: boolean;
  nodes: (RecordedElement & { clickable?: boolean })[];
}

export interface Shift {
  dx: number;
  dy: number;
}

const triedBoxes = 40;
const farthest = 0.15;
const enough = 0.8;
export const sizeTolerance = 2;

export function boxTolerance({ w, h }: { w: number; h: number }): number {
  return Math.max(6, Math.round(Math.min(w, h) * 0.015));
}

export function inPixels([left, top, right, bottom]: RecordedBox, { w, h }: { w: number; h: number }): RecordedBox {
  return [left * w, top * h, right * w, bottom * h];
}

export function isAt(box: RecordedBox, now: RecordedBox, { dx, dy }: Shift, tolerance: number): boolean {
  return (
    Math.abs(now[0] - box[0] - dx) <= tolerance &&
    Math.abs(now[1] - box[1] - dy) <= tolerance &&
    isAsLarge(box, now, tolerance)
  );
}

/** How many of the recorded boxes are there, all moved by the same way. Among equals the shorter way counts. */
export function findShift(recording: Pick<InputRecording, 'fingerprint' | 'screen'>, screen: ScreenNow) {
  const tolerance = boxTolerance(recording.screen);
  const boxes = recording.fingerprint.map((box) => inPixels(box, recording.screen));
  const now = clickableBoxes(screen);
  const near = boxesNear(now, tolerance);
  const matching = (shift: Shift) =>
    boxes.filter((box) => near(box, shift).some((one) => isAt(box, one, shift, tolerance))).length;
  let best = { dx: 0, dy: 0, matched: matching({ dx: 0, dy: 0 }) };
  const tried = new Set(['0,0']);
  for (const box of best.matched === boxes.length ? [] : boxes.slice(0, triedBoxes)) {
    for (const one of now) {
      const shift = { dx: Math.round(one[0] - box[0]), dy: Math.round(one[1] - box[1]) };
      const isFar =
        Math.abs(shift.dx) > farthest * recording.screen.w || Math.abs(shift.dy) > farthest * recording.screen.h;
      const key = `${shift.dx},${shift.dy}`;
      if (isFar || tried.has(key) || !isAsLarge(box, one, tolerance)) continue;
      tried.add(key);
      const found = { ...shift, matched: matching(shift) };
      const isShorter = Math.hypot(found.dx, found.dy) < Math.hypot(best.dx, best.dy);
      if (found.matched > best.matched || (found.matched === best.matched && isShorter)) best = found;
    }
  }
  return { ...best, isEnough: best.matched >= Math.ceil(boxes.length * enough) };
}

/** Whether the device shows another screen than before the replay. */
export function hasChanged(recording: InputRecording, before: ScreenNow, after: ScreenNow): boolean {
  const isResized = [after.w - before.w, after.h - before.h].some((by) => Math.abs(by) > sizeTolerance);
  if (after.app !== before.app || after.locked !== before.locked || isResized) return true;
  if (!after.readable) return before.readable;
  if (recording.fingerprint.length > 0) return !findShift(recording, after).isEnough;
  const layout = (screen: ScreenNow) =>
    clickableBoxes(screen)
      .map((box) => box.map(Math.round).join())
      .sort()
      .join(';');
  return layout(before) !== layout(after);
}

/** A screen may have thousands of boxes, and each shift looks up hundreds. */
function boxesNear(boxes: readonly RecordedBox[], tolerance: number) {
  const cell = (value: number) => Math.floor(value / (tolerance + 1));
  const cells = new Map<string, RecordedBox[]>();
  for (const box of boxes) {
    const key = `${cell(box[0])} ${cell(box[1])}`;
    const inCell = cells.get(key);
    if (inCell) inCell.push(box);
    else cells.set(key, [box]);
  }
  return ([left, top]: RecordedBox, { dx, dy }: Shift): RecordedBox[] => {
    const [x, y] = [cell(left + dx), cell(top + dy)];
    return [-1, 0, 1].flatMap((i) => [-1, 0, 1].flatMap((j) => cells.get(`${x + i} ${y + j}`) ?? []));
  };
}

function clickableBoxes({ nodes }: ScreenNow): RecordedBox[] {
  return nodes.filter(({ clickable }) => clickable).map(({ b }) => b);
}

function isAsLarge(box: RecordedBox, now: RecordedBox, tolerance: number): boolean {
  const by = (low: 0 | 1, high: 2 | 3) => Math.abs(now[high] - now[low] - (box[high] - box[low]));
  return by(0, 2) <= tolerance && by(1, 3) <= tolerance;
}
