import { xmlAttr, xmlTokens } from '../../../common/text/xml-tokens.ts';
import type { PhoneNode, PhoneSize } from '../phone-records.ts';

/** Whatever its length. */
export const hiddenText = '••••••••';

const mostNodes = 20_000;
const flags = ['scrollable', 'checkable', 'checked', 'focused', 'selected', 'password'] as const;

/** The elements in what Android's `uiautomator` writes. */
export function readUiDump(xml: string): PhoneNode[] {
  const nodes: PhoneNode[] = [];
  const open: number[] = [];
  for (const token of xmlTokens(xml)) {
    if (token.kind === 'close' && token.name === 'node') open.pop();
    if (token.kind !== 'open' || token.name !== 'node') continue;
    if (nodes.length === mostNodes) break;
    const node = readNode(token.attrs, { index: nodes.length, depth: open.length, parent: open.at(-1) ?? -1 });
    nodes.push(node);
    if (!token.empty) open.push(node.index);
  }
  return nodes;
}

function readNode(attrs: string, place: Pick<PhoneNode, 'index' | 'depth' | 'parent'>): PhoneNode {
  const text = (name: string) => xmlAttr(attrs, name) || undefined;
  const isTrue = (name: string) => xmlAttr(attrs, name) === 'true';
  const node: PhoneNode = {
    ...place,
    text: text('text'),
    desc: text('content-desc'),
    id: text('resource-id'),
    cls: text('class')?.replace(/^.*\./, '') || undefined,
    pkg: text('package'),
    bounds: readBounds(xmlAttr(attrs, 'bounds')),
    clickable: isTrue('clickable') || isTrue('long-clickable') || undefined,
  };
  for (const flag of flags) if (isTrue(flag)) node[flag] = true;
  const enabled = text('enabled');
  if (enabled) node.enabled = enabled === 'true';
  return withoutPassword(node);
}

export function withoutPassword(node: PhoneNode): PhoneNode {
  return node.password && node.text ? { ...node, text: hiddenText } : node;
}

/** Nothing for an element without a size. */
export function boxOf(numbers: readonly number[]): PhoneNode['bounds'] {
  const [left, top, right, bottom] = numbers.map(Math.round);
  if (left === undefined || top === undefined || right === undefined || bottom === undefined) return undefined;
  return right > left && bottom > top ? [left, top, right, bottom] : undefined;
}

/** The elements cover all of the screen. */
export function screenSizeOf(nodes: readonly PhoneNode[]): PhoneSize | undefined {
  let [width, height] = [0, 0];
  for (const { bounds } of nodes) {
    width = Math.max(width, bounds?.[2] ?? 0);
    height = Math.max(height, bounds?.[3] ?? 0);
  }
  return width && height ? { width, height } : undefined;
}

function readBounds(text = ''): PhoneNode['bounds'] {
  const [, ...numbers] = /^\[(-?\d+),(-?\d+)\]\[(-?\d+),(-?\d+)\]$/.exec(text) ?? [];
  return boxOf(numbers.map(Number));
}
