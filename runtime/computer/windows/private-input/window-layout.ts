import type { WindowRecord } from '../../../../common/desktop/hands.ts';
import type { UiNode } from '../../../../common/desktop/ui-node.ts';
import type { HelperClient } from '../../helper/helper-client.ts';
import type { ScreenNow } from '../../recordings/screen-layout.ts';

type LayoutNode = ScreenNow['nodes'][number];

const whole = { depth: 40, maxNodes: 2000 };
const pressed = new Set([
  'button',
  'checkbox',
  'radiobutton',
  'menuitem',
  'listitem',
  'hyperlink',
  'tabitem',
  'treeitem',
  'splitbutton',
  'dataitem',
]);
const pressing = ['invoke', 'toggle', 'select', 'expand'];

/** A window as recordings are compared with it; its places count from its corner. */
export async function windowLayout(
  helper: HelperClient,
  window: WindowRecord,
  signal?: AbortSignal,
): Promise<ScreenNow> {
  const { rect, process, title } = window;
  const nodes = rect ? await readNodes(helper, window, signal) : [];
  const [, , w = 0, h = 0] = rect ?? [];
  return { w, h, app: process || 'unknown', title, readable: nodes.length > 0, nodes };
}

async function readNodes(helper: HelperClient, { hwnd, rect }: WindowRecord, signal?: AbortSignal) {
  try {
    const { nodes } = await helper.call('tree', { hwnd, ...whole }, { signal });
    return nodes.flatMap((node) => layoutNode(node, rect));
  } catch {
    signal?.throwIfAborted();
    return [];
  }
}

function layoutNode(
  { role, aid, name = '', rect, offscreen, patterns }: UiNode,
  frame: WindowRecord['rect'],
): LayoutNode[] {
  const [x, y, width, height] = rect ?? [0, 0, 0, 0];
  const [left = 0, top = 0] = frame ?? [];
  if (offscreen || !(width > 0 && height > 0)) return [];
  const label = name.trim();
  return [
    {
      b: [x - left, y - top, x - left + width, y - top + height],
      cls: role,
      ...(aid && { id: aid }),
      ...(label && { label }),
      clickable: pressed.has(role) || pressing.some((pattern) => patterns.includes(pattern)),
    },
  ];
}
