import type { Box, SeenWindow } from '../../../common/desktop/hands.ts';
import { placesInSight } from '../../../common/desktop/in-sight.ts';
import { isOurs } from '../sight/read-in-sight.ts';
import type { Sight } from '../sight/sight.ts';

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

/** As people call them, without repeats. */
export function closedPrograms(windows: readonly SeenWindow[], sight: Sight): string[] {
  const closed = windows.filter(({ process, app }) => !sight({ process, app }));
  return [...new Set(closed.map(({ process, app }) => (app ? 'Tamsel' : process)))].filter(Boolean).sort();
}

function inner([x, y, width, height]: Box): Box {
  return [x + clearEdge, y, Math.max(0, width - 2 * clearEdge), Math.max(0, height - clearEdge)];
}
