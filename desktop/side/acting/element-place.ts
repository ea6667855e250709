import type { Point } from '../../../common/pointer/timed-point.ts';
import { cornersOf, type PageElement, pointsToPage } from '../reading/page-element.ts';
import { SideError } from '../session/side-error.ts';
import type { Hand } from './hand.ts';

/** A point of the page's window, and how large what lies there is. */
export interface PressPlace {
  point: Point;
  size: number;
}

/** Where an element can be pressed, once it was scrolled into view; nothing for one without a size. */
export async function placeOfElement(
  hand: Hand,
  element: PageElement,
  offset?: Point,
): Promise<PressPlace | undefined> {
  const { session, objectId, backendNodeId } = element;
  const scrolled = session.send('DOM.scrollIntoViewIfNeeded', { backendNodeId }).then(
    () => true,
    () => false,
  );
  // In the page's own process all of it is one way there and back.
  const measured = session === hand.tab.cdp ? measure(hand, element, offset) : undefined;
  if (await scrolled) return measured ?? measure(hand, element, offset);
  await measured;
  await session.callOn(objectId, scrollToMiddle);
  return measure(hand, element, offset);
}

/** The same without scrolling. */
export async function measure(hand: Hand, element: PageElement, offset?: Point): Promise<PressPlace | undefined> {
  const { session, backendNodeId } = element;
  const [{ quads }, toPage, view] = await Promise.all([
    session.send('DOM.getContentQuads', { backendNodeId }).catch(() => ({ quads: [] })),
    pointsToPage(hand.tab.cdp, session),
    hand.view,
  ]);
  const boxes = (quads as number[][]).map((quad) => boxOf(cornersOf(quad).map(toPage))).filter(isSeen);
  const [first] = boxes;
  if (!first) return undefined;
  if (offset) {
    checkWithin(offset, first, element.ref);
    return { point: { x: first.left + offset.x, y: first.top + offset.y }, size: 12 };
  }
  const shown = boxes.map((box) => ({ box, part: boxWithin(box, view) })).find(({ part }) => isSeen(part));
  const { box, part } = shown ?? { box: first, part: first };
  const point = { x: (part.left + part.right) / 2, y: (part.top + part.bottom) / 2 };
  return { point, size: Math.min(box.right - box.left, box.bottom - box.top) };
}

/** Runs in the page. */
export function scrollToMiddle(element: Element | null): void {
  element?.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
}

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

function boxOf(corners: Point[]): Box {
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  return { left: Math.min(...xs), top: Math.min(...ys), right: Math.max(...xs), bottom: Math.max(...ys) };
}

function boxWithin({ left, top, right, bottom }: Box, { width, height }: { width: number; height: number }): Box {
  return {
    left: Math.max(0, left),
    top: Math.max(0, top),
    right: Math.min(right, width || right),
    bottom: Math.min(bottom, height || bottom),
  };
}

function isSeen({ left, top, right, bottom }: Box): boolean {
  return right - left >= 1 && bottom - top >= 1;
}

function checkWithin({ x, y }: Point, { left, top, right, bottom }: Box, ref: string): void {
  const [width, height] = [right - left, bottom - top];
  if (x <= width && y <= height) return;
  const [atX, atY, wide, high] = [x, y, width, height].map(Math.round);
  throw new SideError(`The point ${atX},${atY} is outside the element ${ref} (${wide}×${high}).`);
}
