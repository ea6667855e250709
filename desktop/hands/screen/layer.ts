import type { Box } from '../../../common/desktop/hands.ts';
import type { WindowFacts } from './window-facts.ts';

/** A window as it lies on the screen. */
export interface Layer {
  /** With the frame around it. */
  outline: Box;
  /** Where nothing below it shows through. */
  hides: Box[];
}

interface Geometry {
  xPos: number;
  yPos: number;
  width: number;
  height: number;
  borderWidth: number;
  depth: number;
}

const isViewable = 2;
/** Its windows may be clear in part, once a program joins them to the picture of the screen. */
const clearDepth = 32;
const opaque = 0xffffffff;

/** Nothing for a window that is not on the screen now: minimized, or on another workspace. */
export async function layerOf(facts: WindowFacts, window: number): Promise<Layer | undefined> {
  const { desk } = facts;
  const [{ mapState }, outermost, compositor] = await Promise.all([
    desk.ask<{ mapState: number }>('GetWindowAttributes', window),
    facts.outermost(window),
    desk.ask<number>('GetSelectionOwner', await desk.atom('_NET_WM_CM_S0')),
  ]);
  if (mapState !== isViewable || !outermost) return undefined;
  const outline = await outlineOf(facts, outermost);
  return { outline, hides: compositor ? await solidParts(facts, window, outermost) : [outline] };
}

/** Of a child of the root. */
export async function outlineOf({ desk }: WindowFacts, outermost: number): Promise<Box> {
  const { xPos, yPos, width, height, borderWidth } = await desk.ask<Geometry>('GetGeometry', outermost);
  return [xPos, yPos, width + 2 * borderWidth, height + 2 * borderWidth];
}

/** Frames and shadows may be clear, and programs say what of a window is not. */
async function solidParts(facts: WindowFacts, window: number, outermost: number): Promise<Box[]> {
  const { desk } = facts;
  const [{ x, y }, { width, height, depth }, parts, ...opacities] = await Promise.all([
    desk.placeOnScreen(window),
    desk.ask<Geometry>('GetGeometry', window),
    facts.numbers(window, '_NET_WM_OPAQUE_REGION'),
    facts.numbers(window, '_NET_WM_WINDOW_OPACITY'),
    facts.numbers(outermost, '_NET_WM_WINDOW_OPACITY'),
  ]);
  if (opacities.some(([opacity = opaque]) => opacity !== opaque)) return [];
  if (depth !== clearDepth) return [[x, y, width, height]];
  return Array.from({ length: parts.length >> 2 }, (_, at) => {
    const [left = 0, top = 0, wide = 0, high = 0] = parts.slice(at * 4);
    return [x + left, y + top, wide, high];
  });
}
