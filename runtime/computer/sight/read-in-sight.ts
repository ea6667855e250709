import { isOurs, type Sight } from '../../../common/desktop/closed-places.ts';
import type { WindowRecord } from '../../../common/desktop/hands.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { OstrelError } from '../../../common/errors.ts';
import { throwNoWindow } from '../tools/known-windows.ts';
import { everything } from './sight.ts';

interface Reading {
  /** Without one, what is in front. */
  window: number | undefined;
  sight: Sight;
  /** The windows as they are now. */
  windows(): Promise<WindowRecord[]>;
}

/**
 * What stands in a window, for an agent. Another program's may come to the front meanwhile, or our page into a browser's,
 * so the window is judged before and after.
 */
export async function readInSight<Found extends { nodes: UiNode[] }>(
  { window, sight, windows }: Reading,
  read: (window: number | undefined) => Promise<Found>,
): Promise<Found> {
  if (sight === everything) return read(window);
  const judged = async (wanted: number | undefined) => {
    const found = (await windows()).find(({ hwnd, foreground }) => (wanted ? hwnd === wanted : foreground));
    if (!found) return wanted ? throwNoWindow(wanted) : throwClosed();
    return sight(found) ? found.hwnd : throwClosed(found);
  };
  const hwnd = await judged(window);
  const found = await read(hwnd);
  await judged(hwnd);
  return { ...found, nodes: withoutOurs(found.nodes) };
}

function throwClosed({ process, app }: Partial<WindowRecord> = {}): never {
  const text = app
    ? "This window shows Tamsel itself, which I don't see in Secure mode."
    : `${process ? `"${process}"` : 'What is in front'} is not open to me, so I do not look into its window. computer.ui_tree with its window asks the person.`;
  throw new OstrelError('forbidden', text);
}

/** Beside the page in front, a browser may show ours. */
function withoutOurs(nodes: UiNode[]): UiNode[] {
  if (!nodes.some(isOurs)) return nodes;
  /** Where each node that stays stands then. */
  const places = new Map<number, number>();
  return nodes.flatMap((node, at) => {
    const isInside = node.p >= 0 && node.p < at && !places.has(node.p);
    if (isInside || isOurs(node)) return [];
    places.set(at, places.size);
    return [{ ...node, p: places.get(node.p) ?? -1 }];
  });
}
