import { clamp } from '../../../../common/clamp.ts';
import type { Box, Size } from '../layers/place-popover.ts';

const greatestHeight = 320;
const gap = 4;
const margin = 8;

/** Under the button, unless the list does not fit there and there is more room above. */
export function placeList(button: Box, list: Size, viewport: Size) {
  const roomBelow = Math.max(0, viewport.height - button.bottom - gap - margin);
  const roomAbove = Math.max(0, button.top - gap - margin);
  const wanted = Math.min(list.height, greatestHeight);
  const above = wanted > roomBelow && roomAbove > roomBelow;
  const maxHeight = clamp(wanted, 0, above ? roomAbove : roomBelow);
  return {
    left: clamp(button.left, margin, viewport.width - Math.max(list.width, button.width) - margin),
    top: above ? button.top - gap - maxHeight : button.bottom + gap,
    maxHeight,
    above,
  };
}
