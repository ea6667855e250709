import { planMotion } from '../../../../../common/pointer/plan-motion.ts';
import type { Point } from '../../../../../common/pointer/timed-point.ts';
import type { PointerPoint } from '../../../../../common/records/pointer.ts';
import { pathDuration, pathTilt, pointOnPath, type TiltedPoint } from './pointer-path.ts';

export const shownMs = 15_000;

export interface ShownPointer {
  point: PointerPoint;
  /** On the page's monotonic clock. */
  arrived: number;
  path: readonly TiltedPoint[];
}

/** The two clocks of the page: one for motion, one to compare with the runtime's times. */
export interface PageTime {
  page: number;
  wall: number;
}

/**
 * By what this page knows its own pointer: the person's id, or else the points it sent last. Over a slow link one comes
 * back when others have followed it.
 */
export type OwnPointer = { id: string } | { sent: readonly Point[] };

export function pageTime(): PageTime {
  return { page: performance.now(), wall: Date.now() };
}

/** The list replaces what is shown. A pointer that was there goes on from where it is drawn. */
export function takePoints(
  shown: readonly ShownPointer[],
  points: readonly PointerPoint[],
  now: PageTime,
): ShownPointer[] {
  return points.map((point) => {
    const old = shown.find((one) => one.point.actor.id === point.actor.id);
    if (old?.point.at === point.at) return old;
    const from = old && now.wall - old.point.at < shownMs ? pointerAt(old, now.page) : undefined;
    return { point, arrived: now.page, path: pathOf(point, from) };
  });
}

function pathOf(point: PointerPoint, from: Point | undefined): TiltedPoint[] {
  const { actor, path = [] } = point;
  if (actor.kind === 'person') return path.map((step) => ({ ...step, r: 0 }));
  return pathTilt(path.length <= 1 && from ? planMotion(from, point, { style: 'glide' }) : path);
}

export function isMoving({ arrived, path }: ShownPointer, now: number): boolean {
  return now - arrived < pathDuration(path);
}

export function pointerAt(pointer: ShownPointer, now: number): Point & { r: number } {
  const { point, arrived, path } = pointer;
  const onPath = isMoving(pointer, now) ? pointOnPath(path, now - arrived) : undefined;
  return onPath ?? { x: point.x, y: point.y, r: 0 };
}

/** All but the page's own pointer, which the person has under their hand. */
export function visiblePointers<Shown extends { point: PointerPoint }>(
  pointers: readonly Shown[],
  surface: string,
  now: number,
  own: OwnPointer,
): Shown[] {
  return pointers.filter(({ point }) => {
    if (point.surface !== surface || now - point.at >= shownMs) return false;
    return point.actor.kind !== 'person' || !isOwn(point, own);
  });
}

function isOwn({ actor, x, y }: PointerPoint, own: OwnPointer): boolean {
  if ('id' in own) return actor.id === own.id;
  return own.sent.some((sent) => Math.abs(sent.x - x) < 0.5 && Math.abs(sent.y - y) < 0.5);
}
