import { shownAddress } from '../../../common/browser/shown-address.ts';
import { retold, type ToldText, told } from '../../../common/browser/told-text.ts';
import { writtenText } from '../../../common/browser/written-text.ts';
import { cutText, oneLine } from '../../../common/text/cut-text.ts';
import type { ShownElement } from '../session/side-tab.ts';
import { type OutlineItem, outlineItems, thinned } from './outline-items.ts';
import type { PageNode, ReadDocument } from './page-node.ts';

export const longestSnapshot = 24_000;
const keptFree = 120;
const longestName = 200;
const longestText = 400;
const writtenIn = ['textbox', 'searchbox'];

export interface Snapshot {
  lines: ToldText[];
  /** What each ref in the lines stands for. */
  refs: Map<string, ShownElement>;
  /** There is more on the page. */
  cut: boolean;
}

interface Given {
  root?: PageNode;
  isWhole: boolean;
  longest?: number;
  tell(text: string, of: ReadDocument): ToldText;
}

/** The page as an indented outline of roles, names, values and refs. */
export function snapshotText({ root, isWhole, longest = longestSnapshot, tell }: Given): Snapshot {
  const lines: ToldText[] = [];
  const refs: Snapshot['refs'] = new Map();
  let left = longest - keptFree;
  const shown = (text: string, { of }: OutlineItem, most: number) =>
    retold((whole) => cutText(whole, most), tell(oneLine(text), of));

  const writeAll = (items: readonly OutlineItem[], indent: string): boolean =>
    items.every((item) => {
      const { role, ref, marks, children } = item;
      const name = shown(item.name, item, longestName);
      const [only] = children.length === 1 && !item.name && !item.text ? children : [];
      const folded = only?.role === '' ? only : undefined;
      const text = writtenIn.includes(role)
        ? retold(writtenText, tell(item.text, item.of))
        : shown((folded ?? item).text, item, role && !folded ? longestName : longestText);
      const url = tell(item.url && shownAddress(item.url, { base: item.of.page[0] }), item.of);
      const write = (named: string, said: string, address: string) => {
        const parts = [
          role || 'text',
          named && quoted(named),
          marks,
          address && `[url=${address}]`,
          ref && `[ref=${ref}]`,
        ];
        return `${indent}- ${parts.filter(Boolean).join(' ')}${said && `: ${said}`}`;
      };
      const line = retold(write, name, text, url);
      left -= line.length + 1;
      if (left < 0) return false;
      lines.push(line);
      if (ref) refs.set(ref, { role: role || 'text', name: role ? name : text, frame: item.of.frame });
      return folded !== undefined || writeAll(children, `${indent}  `);
    });
  const isWritten = writeAll(thinned(root ? outlineItems(root) : []), '');
  const cut = !isWritten || !isWhole;
  if (cut) lines.push(told`… (the page is longer – cut at ${longest} characters; use find to look for an element)`);
  return { lines, refs, cut };
}

/** A name in double quotes, as the outline has it. */
export function quoteName(text: string): string {
  return quoted(cutText(text, longestName));
}

function quoted(text: string): string {
  return `"${text.replace(/[\\"]/g, '\\$&')}"`;
}
