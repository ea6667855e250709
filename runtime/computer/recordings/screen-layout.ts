import { findLayoutShift } from './layout-shift.ts';
import type { Edges, ScreenNow, StoredRecording } from './recording.ts';

const sizeTolerance = 2;
const enoughMatches = 0.8;

/** Whether the screen is another one since the strokes were entered. */
export function screenAfterReplay(
  { fingerprint, screen }: StoredRecording,
  before: ScreenNow,
  after: ScreenNow,
): 'same' | 'changed' {
  const said = (differs: boolean) => (differs ? 'changed' : 'same');
  if (before.app !== after.app || before.locked !== after.locked || !isSameScreenSize(before, after)) return 'changed';
  if (!after.readable) return said(before.readable);
  if (fingerprint.length > 0) {
    const { matched } = findLayoutShift(pixels(fingerprint, screen), clickableBoxes(after), screen);
    return said(matched < enoughOf(fingerprint));
  }
  const layout = (now: ScreenNow) =>
    clickableBoxes(now)
      .map((box) => box.map(Math.round).join())
      .sort()
      .join(';');
  return said(layout(before) !== layout(after));
}

/** Only then would a keypad that shuffles its keys be noticed. */
export function labelsReadable({ strokes, elements }: Pick<StoredRecording, 'strokes' | 'elements'>): boolean {
  const isLabelled = (point?: number[]) => !!elements[point?.[3] ?? -1]?.label;
  return strokes.length > 0 && strokes.every(({ p }) => isLabelled(p[0]) && isLabelled(p.at(-1)));
}

export function orientation({ w, h }: { w: number; h: number }): 'landscape' | 'portrait' {
  return w > h ? 'landscape' : 'portrait';
}

export function isSameScreenSize(one: { w: number; h: number }, other: { w: number; h: number }): boolean {
  return Math.abs(one.w - other.w) <= sizeTolerance && Math.abs(one.h - other.h) <= sizeTolerance;
}

export function enoughOf(fingerprint: readonly Edges[]): number {
  return Math.ceil(enoughMatches * fingerprint.length);
}

export function clickableBoxes({ nodes }: ScreenNow): Edges[] {
  return nodes.flatMap(({ clickable, b }) => (clickable ? [b] : []));
}

export function pixels(boxes: readonly Edges[], { w, h }: { w: number; h: number }): Edges[] {
  return boxes.map(([left, top, right, bottom]) => [left * w, top * h, right * w, bottom * h]);
}
