import { clamp } from '../../../../common/clamp.ts';

export interface WindowRect {
  left: number;
  top: number;
  width: number;
  height: number;
}

type Size = Pick<WindowRect, 'width' | 'height'>;
type Spot = { kind: 'below' | 'above' | 'beside' | 'foot'; left: number; top: number };
export type TipPlacement = Spot | { kind: 'sheet'; top: boolean };

const gap = 12;
const margin = 16;
const narrowWindow = 560;

/** Near the ring, and where there is room off the rectangle to keep clear. */
export function placeTipBubble(ring: WindowRect, bubble: Size, window: Size, clear?: WindowRect): TipPlacement {
  const ringBottom = ring.top + ring.height;
  const sheet = { kind: 'sheet', top: ringBottom > window.height - bubble.height - gap } as const;
  const [maxLeft, maxTop] = [window.width - bubble.width - margin, window.height - bubble.height - margin];
  if (window.width < narrowWindow || maxLeft < margin) return sheet;

  const left = clamp(ring.left + (ring.width - bubble.width) / 2, margin, maxLeft);
  const top = clamp(ring.top + (ring.height - bubble.height) / 2, margin, maxTop);
  const fits = (spot: Spot) => spot.left >= margin && spot.left <= maxLeft && spot.top >= margin && spot.top <= maxTop;
  const near: Spot[] = [
    { kind: 'below', left, top: ringBottom + gap },
    { kind: 'above', left, top: ring.top - gap - bubble.height },
  ];
  const plain = near.find(fits) ?? sheet;
  if (!clear) return plain;

  const further: Spot[] = [
    { kind: 'beside', left: ring.left - gap - bubble.width, top },
    { kind: 'beside', left: ring.left + ring.width + gap, top },
    { kind: 'foot', left, top: maxTop },
    { kind: 'foot', left: clear.left - gap - bubble.width, top: maxTop },
  ];
  const isFree = (spot: Spot) => ![ring, clear].some((area) => overlap({ ...spot, ...bubble }, area));
  return [...near, ...further].find((spot) => fits(spot) && isFree(spot)) ?? plain;
}

function overlap(a: WindowRect, b: WindowRect): boolean {
  return a.left < b.left + b.width && b.left < a.left + a.width && a.top < b.top + b.height && b.top < a.top + a.height;
}
