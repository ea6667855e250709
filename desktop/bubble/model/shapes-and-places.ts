import type { Rectangle } from '../../platform/shell.ts';

/** The round bubble, the open panel, the pill of a call, and the tab at the screen's edge. */
export type Look = 'dot' | 'panel' | 'call' | 'tab';

interface Size {
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

/** The window is always exactly as large as its look. */
const sizes: Record<Look, Size> = {
  dot: { width: 44, height: 44 },
  panel: { width: 336, height: 128 },
  call: { width: 200, height: 44 },
  tab: { width: 12, height: 40 },
};
const besideEdge = 8;
export const panelRadius = 14;

export function dotAt({ x, y }: Point): Rectangle {
  return { x, y, ...sizes.dot };
}

export function centeredDot({ x, y }: Point): Rectangle {
  return dotAt({ x: Math.round(x - sizes.dot.width / 2), y: Math.round(y - sizes.dot.height / 2) });
}

export function resized({ x, y }: Point, look: Look): Rectangle {
  return { x, y, ...sizes[look] };
}

/** One that is larger than the area sticks to its left and top edge. */
export function clampInto(place: Rectangle, area: Rectangle): Rectangle {
  return {
    ...place,
    x: Math.max(area.x, Math.min(place.x, area.x + area.width - place.width)),
    y: Math.max(area.y, Math.min(place.y, area.y + area.height - place.height)),
  };
}

/** As far from the nearer edges as before: what stood at the side would else be in the middle of a larger screen. */
export function onOtherArea(place: Rectangle, before: Rectangle, area: Rectangle): Rectangle {
  const { right, low } = sideOf(place, before);
  const x = place.x - before.x + area.x + (right ? area.width - before.width : 0);
  const y = place.y - before.y + area.y + (low ? area.height - before.height : 0);
  return clampInto({ ...place, x, y }, area);
}

export function middleOf({ x, y, width, height }: Rectangle): Point {
  return { x: x + width / 2, y: y + height / 2 };
}

/** Where the window of a look stands for a bubble that is remembered at `dot`: it opens towards the middle of the screen. */
export function placeOfLook(look: Look, dot: Rectangle, area: Rectangle): Rectangle {
  const { width, height } = sizes[look];
  if (look === 'dot') return clampInto(dot, area);
  if (look === 'tab') {
    const middle = middleOf(dot).x;
    const isLeft = middle - area.x < area.x + area.width - middle;
    const x = isLeft ? area.x : area.x + area.width - width;
    return clampInto({ x, y: dot.y + (dot.height - height) / 2, width, height }, area);
  }
  const { right, low } = sideOf(dot, area);
  const x = right ? dot.x + dot.width - width : dot.x;
  const y = low ? dot.y + dot.height - height : dot.y;
  return clampInto({ x, y, width, height }, area);
}

/** The bubble that comes out of a tab. */
export function dotBesideTab(tab: Rectangle, area: Rectangle): Rectangle {
  const isLeft = tab.x <= middleOf(area).x;
  const x = isLeft ? area.x + besideEdge : area.x + area.width - besideEdge - sizes.dot.width;
  return clampInto(dotAt({ x, y: tab.y - 2 }), area);
}

/** The bubble that a panel or pill becomes: in its corner towards the nearest corner of the screen. */
export function dotOfPanel(panel: Rectangle, area: Rectangle): Rectangle {
  const { right, low } = sideOf(panel, area);
  return dotAt({
    x: right ? panel.x + panel.width - sizes.dot.width : panel.x,
    y: low ? panel.y + panel.height - sizes.dot.height : panel.y,
  });
}

/** Where nobody has put it yet. */
export function firstDot(area: Rectangle): Rectangle {
  return dotAt({ x: area.x + area.width - sizes.dot.width - 16, y: area.y + Math.round(area.height * 0.6) });
}

function sideOf(place: Rectangle, area: Rectangle): { right: boolean; low: boolean } {
  const [own, whole] = [middleOf(place), middleOf(area)];
  return { right: own.x > whole.x, low: own.y > whole.y };
}
