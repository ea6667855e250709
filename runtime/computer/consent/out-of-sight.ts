import type { FilledField } from '../../../common/browser/element-facts.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { pricedRows } from '../../consent/screen-words.ts';
import type { OutOfSight } from '../../consent/step-facts.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { isInDropDown, readNode, wholeWindow } from './window-facts.ts';

/** Rows of a list behind another tab, such as what is attached to a letter. */
const rows = new Set(['listitem', 'dataitem', 'treeitem']);
const fileName = /(?:^|[/\\])[^/\\\n]+\.[\p{L}\d]{1,8}$/u;

/** What goes out with a step although nobody sees it: it is scrolled away, or stands behind another tab. */
export async function readOutOfSight({ services, signal }: ToolContext, hwnd: number | undefined): Promise<OutOfSight> {
  const { helper } = services.computer;
  const tree = await helper.call('tree', { hwnd, ...wholeWindow, unseen: true }, { signal }).catch(() => undefined);
  if (!tree) return { unseen: [], isCut: true };
  const unseenCart = pricesOutOfSight(tree.nodes);
  return {
    unseen: fieldsOutOfSight(tree.nodes),
    ...(unseenCart.length > 0 && { unseenCart }),
    ...(tree.truncated && { isCut: true }),
  };
}

function pricesOutOfSight(nodes: readonly UiNode[]): string[] {
  const texts = nodes.filter(({ role, offscreen, name }) => offscreen && name && role !== 'edit');
  return pricedRows(texts.map((node) => readNode(node, nodes)));
}

function fieldsOutOfSight(nodes: readonly UiNode[]): FilledField[] {
  return nodes.flatMap((node) => {
    if (!node.offscreen) return [];
    const { name: label, value } = readNode(node, nodes);
    if (node.role === 'edit') return value && !isInDropDown(nodes, node) ? [{ label, value }] : [];
    const [file] = [node.value, label].map(String).filter((text) => rows.has(node.role) && fileName.test(text));
    return file ? [{ label: 'Files', value: file, file: true as const }] : [];
  });
}
