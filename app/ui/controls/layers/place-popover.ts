import { clamp } from '../../../../common/clamp.ts';

export interface Size {
  width: number;
  height: number;
}

export interface Box extends Size {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export type Placement = `${'bottom' | 'top' | 'right'}-${'start' | 'end'}`;

const gap = 8;

/** Beside the anchor as asked, on its other side when there is no room, and always on screen. */
export function placePopover(placement: Placement, anchor: Box, align: Box, panel: Size, viewport: Size) {
  const atEnd = placement.endsWith('end');
  const above = anchor.top - panel.height - gap;
  const below = anchor.bottom + gap;
  let left = atEnd ? align.right - panel.width : align.left;
  let top = below;
  if (placement.startsWith('right')) {
    left = anchor.right + gap;
    top = atEnd ? anchor.bottom - panel.height : anchor.top;
  } else if (placement.startsWith('top')) {
    if (above >= gap) top = above;
  } else if (below + panel.height > viewport.height - gap && above > gap) {
    top = above;
  }
  return {
    left: clamp(left, gap, viewport.width - panel.width - gap),
    top: clamp(top, gap, viewport.height - panel.height - gap),
  };
}
