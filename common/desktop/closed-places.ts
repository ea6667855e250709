import type { Box, SeenWindow, WindowRecord } from './hands.ts';
import { placesInSight } from './in-sight.ts';
import { showsOwnPage } from './own-page.ts';
import type { UiNode } from './ui-node.ts';

/** Whether an agent may see what a window shows. Whatever tells it of the screen takes one, and asks it at that moment. */
export type Sight = (window: Pick<WindowRecord, 'process' | 'app'>) => boolean;

/** No program is called so. In lists of programs it stands for all others. */
export const anyProgram = '*';

/** Of a window's place, its shadow and the grip around it, where what lies below shows through. */
const clearEdge = 8;

/**
 * Where a picture shows what an agent may not see: windows of closed programs, and pages of ours. `untold`: an area in which
 * something may lie that is not among these windows.
 */
export function placesOfClosed(windows: readonly SeenWindow[], sight: Sight, untold?: Box): Box[] {
  const hidden = ({ process, app, outline, rect, nodes = [] }: SeenWindow) => {
    if (!sight({ process, app })) return [outline ?? rect];
    return nodes.flatMap((node) => (isOurs(node) && !node.offscreen ? [node.rect ?? rect] : []));
  };
  if (!untold) return placesInSight(windows, hidden);
  const ground: SeenWindow = { hwnd: 0, process: '', rect: untold };
  const layers = [...windows, ground].map((one) => ({ ...one, hides: [inner(one.rect)] }));
  return placesInSight(layers, hidden);
}

/** Whether it stands in a page of ours, or is called by one. */
export function isOurs({ ours, name = '' }: UiNode): boolean {
  return ours === true || showsOwnPage(name);
}

function inner([x, y, width, height]: Box): Box {
  return [x + clearEdge, y, Math.max(0, width - 2 * clearEdge), Math.max(0, height - clearEdge)];
}
