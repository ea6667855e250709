import type { Box, SeenWindow } from '../../../common/desktop/hands.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import type { HelperClient } from '../helper/helper-client.ts';

export interface Reading {
  /** What the agent reads of a text. */
  mask(text: string): string;
  /** The windows that got a stored value from an agent. */
  receivers: ReadonlySet<number>;
}

const whole = { depth: 40, maxNodes: 2000 };
/** A program that hangs may not keep agents from seeing the others. */
const readMs = 5000;

/** What its programs say of the screen now. */
export async function readWindows(helper: HelperClient, signal?: AbortSignal): Promise<SeenWindow[]> {
  const windows = await helper.call('windows', {}, { signal });
  const limit = AbortSignal.any([AbortSignal.timeout(readMs), ...(signal ? [signal] : [])]);
  const shown = windows.map(async ({ hwnd, process, app, rect, minimized }) => {
    if (minimized || !rect) return [];
    const tree = await helper.call('tree', { hwnd, ...whole }, { signal: limit }).catch(() => undefined);
    return { hwnd, process, app, rect, nodes: tree?.nodes };
  });
  return (await Promise.all(shown)).flat();
}

/**
 * Where a window shows what an agent may not read. One that nobody can read counts as a whole, once it got a stored
 * value.
 */
export function secretPlaces({ hwnd, rect, nodes }: SeenWindow, { mask, receivers }: Reading): Box[] {
  if (!nodes) return receivers.has(hwnd) ? [rect] : [];
  return hiddenNodes(nodes, mask).map((node) => placeOf(node, nodes) ?? rect);
}

/** The innermost ones: many an element is called by all that it holds. */
function hiddenNodes(nodes: readonly UiNode[], mask: Reading['mask']): UiNode[] {
  const texts = nodes.map(({ name = '', value = '' }) => `${name}\n${value}`);
  const all = texts.join('\n');
  if (mask(all) === all) return [];
  const hidden = nodes.filter(({ offscreen }, at) => !offscreen && mask(texts[at] ?? '') !== texts[at]);
  const holders = new Set(hidden.map(({ p }) => nodes[p]));
  for (const one of holders) if (one) holders.add(nodes[one.p]);
  // A window's title stands above all that it holds.
  return hidden.filter((node) => !holders.has(node) || node === nodes[0]);
}

/** Of a window, its title. */
function placeOf(node: UiNode, nodes: readonly UiNode[]): Box | undefined {
  const { rect } = node;
  if (!rect || node !== nodes[0]) return rect;
  const [x, y, width, height] = rect;
  const tops = nodes.slice(1).flatMap((one) => (one.rect ? [one.rect[1]] : []));
  return [x, y, width, tops.length > 0 ? Math.max(0, Math.min(...tops) - y) : height];
}
