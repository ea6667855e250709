// The arithmetic of the phone's two gestures. Distances are in pixels, from where the finger came down.

export interface Move {
  dx: number;
  dy: number;
}

export const slackPx = 8;
export const fullPx = 64;

const edgePx = 24;
const longestPullPx = 88;

/** Swipes from the screen's edges are the system's. */
export function startsAtEdge(x: number, screenWidth: number): boolean {
  return x < edgePx || x > screenWidth - edgePx;
}

/** How far a message follows the finger: all the way at first, then like a rubber band. */
export function replyPull({ dx, dy }: Move): number {
  if (dx <= 0 || dx < 2 * Math.abs(dy)) return 0;
  return dx <= fullPx ? dx : Math.min(longestPullPx, fullPx + (dx - fullPx) / 3);
}

export function swipeKind({ dx, dy }: Move): 'messages' | 'area' | undefined {
  if (Math.abs(dx) < Math.max(fullPx, 2 * Math.abs(dy))) return undefined;
  return dx > 0 ? 'messages' : 'area';
}

export function isFullPull({ dx, dy }: Move): boolean {
  return dy >= fullPx && dy > 2 * Math.abs(dx);
}
