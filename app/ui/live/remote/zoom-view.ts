import { clamp } from '../../../../common/clamp.ts';
import type { Point } from '../../../../common/pointer/timed-point.ts';
import { type Box, fitRect, type Size } from './remote-input.ts';

const largestScale = 4;
const snapScale = 1.02;
const margin = 24;

/** The picture is drawn `s` times as large from its own corner, then moved by screen pixels. */
interface ZoomView extends Point {
  s: number;
}

/** `picture` lies in the box, as it would without zoom. */
export interface ZoomLayout {
  box: Size;
  picture: Box;
}

export const unzoomed: ZoomView = { s: 1, x: 0, y: 0 };

/** A picture that is larger than the box covers it, and a smaller one stays inside. */
export function normalize({ s, x, y }: ZoomView, { box, picture }: ZoomLayout): ZoomView {
  const scale = Number.isFinite(s) && s > 1 ? Math.min(s, largestScale) : 1;
  if (scale === 1) return unzoomed;
  return {
    s: scale,
    x: held(x, -picture.left, box.width - picture.left - picture.width * scale),
    y: held(y, -picture.top, box.height - picture.top - picture.height * scale),
  };
}

/** `rest` is the part of the move that the picture's edge did not allow. */
export function pan(view: ZoomView, { x, y }: Point, layout: ZoomLayout): { view: ZoomView; rest: Point } {
  const moved = normalize({ ...view, x: view.x + x, y: view.y + y }, layout);
  return { view: moved, rest: { x: x - (moved.x - view.x), y: y - (moved.y - view.y) } };
}

/** What lies under a point of the box stays there. */
export function zoomAt(view: ZoomView, at: Point, factor: number, layout: ZoomLayout): ZoomView {
  const s = clamp(view.s * (Number.isFinite(factor) && factor > 0 ? factor : 1), 1, largestScale);
  const moved = (point: number, edge: number, move: number) => {
    const inPicture = (point - edge - move) / view.s;
    return point - edge - inPicture * s;
  };
  const { left, top } = layout.picture;
  return normalize({ s, x: moved(at.x, left, view.x), y: moved(at.y, top, view.y) }, layout);
}

export function zoomToScale(scale: number, layout: ZoomLayout): ZoomView {
  const { width, height } = layout.box;
  return zoomAt(unzoomed, { x: width / 2, y: height / 2 }, scale, layout);
}

export function snap(view: ZoomView): ZoomView {
  return view.s < snapScale ? unzoomed : view;
}

/** Where a point of the frame, given in fractions of it, lies in the box. */
export function screenPoint(part: Point, frame: Size, view: ZoomView, { picture }: ZoomLayout): Point {
  const shown = fitRect({ ...picture, left: 0, top: 0 }, frame);
  return {
    x: picture.left + view.x + (shown.left + part.x * shown.width) * view.s,
    y: picture.top + view.y + (shown.top + part.y * shown.height) * view.s,
  };
}

export function keepInView(view: ZoomView, at: Point, layout: ZoomLayout): ZoomView {
  if (view.s === 1) return view;
  const missing = (place: number, size: number) => held(place, margin, size - margin) - place;
  const { width, height } = layout.box;
  return pan(view, { x: missing(at.x, width), y: missing(at.y, height) }, layout).view;
}

function held(value: number, one: number, other: number): number {
  return clamp(value, Math.min(one, other), Math.max(one, other));
}
