import { closedFrameText } from '../../../common/browser/agent-view.ts';
import { shownAddress } from '../../../common/browser/shown-address.ts';
import { retold, type ToldText, told } from '../../../common/browser/told-text.ts';
import { writtenText } from '../../../common/browser/written-text.ts';
import { isSecretFieldLabel } from '../../../common/secrets/secret-field-labels.ts';
import { cutText, firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { splitWords } from '../../../common/text/fold-text.ts';
import type { ShownElement } from '../session/side-tab.ts';
import { type PageNode, type ReadDocument, refOf } from './page-node.ts';

export const longestSnapshot = 24_000;
const keptFree = 120;
const longestName = 200;
const longestText = 400;
const writtenIn = ['textbox', 'searchbox'];
const hiddenValue = '[hidden]';

const skipped = new Set(
  splitWords(`generic none presentation inlinetextbox linebreak listmarker labeltext strong emphasis mark superscript
  subscript abbr time ruby rubyannotation rowgroup layouttable layouttablerow layouttablecell separator div webarea
  rootwebarea svgroot graphics-document code deletion insertion pre`),
);
const namedOnly = new Set(splitWords('group section region img image figure article blockquote caption legend'));
const withValue = new Set(splitWords('textbox searchbox combobox spinbutton slider progressbar meter'));
const leaves = new Set(splitWords('textbox searchbox spinbutton slider'));
/** A page may give anything any name; what is shown of it is cut later, once secrets are out of it. */
const longest = 4000;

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

/** An entry of a page's outline; a mere text has no role. */
interface OutlineItem {
  role: string;
  name: string;
  /** What stands in a field, or the text itself. */
  text: string;
  marks: string;
  /** Of a link. */
  url: string;
  ref: string;
  of: ReadDocument;
  children: OutlineItem[];
}

/** What an agent reads of a page, without boxes that only hold others. */
function outlineItems(node: PageNode): OutlineItem[] {
  const { role, isIgnored, properties, of } = node;
  const children = () => (node.children ?? []).flatMap(outlineItems);
  const name = firstChars(node.name, longest);
  const plain = { role: '', name: '', text: '', marks: '', url: '', ref: refOf(node), of, children: [] };
  if (isIgnored) return children();
  if (role === 'statictext') return name ? [{ ...plain, text: name }] : [];
  const isBox = !role || skipped.has(role) || (namedOnly.has(role) && !name);
  if (isBox) return node.isSecret && children().length > 0 ? [{ ...plain, text: hiddenValue }] : children();
  const url = properties.get('url');
  return [
    {
      ...plain,
      role,
      name,
      text: node.closedSite ? closedFrameText(node.closedSite) : shownValue(node),
      marks: stateMarks(properties),
      url: role === 'link' && typeof url === 'string' ? firstChars(url, longest) : '',
      children: node.isSecret || leaves.has(role) ? [] : children(),
    },
  ];
}

function shownValue({ role, name, value, properties, isSecret, element }: PageNode): string {
  if (!withValue.has(role)) return '';
  const said = properties.get('valuetext');
  const isGauge = role === 'slider' || role === 'progressbar';
  const shown = value || (isGauge && typeof said === 'string' ? firstChars(said, 80) : '');
  // What is an element of the page was judged there.
  const isHidden = isSecret || (element === undefined && isSecretFieldLabel(name)) || /^[•●*]+$/.test(shown);
  return shown && isHidden ? hiddenValue : firstChars(shown, longest);
}

/** Joins neighbouring texts, and leaves out those that say what the elements around them say already. */
function thinned(items: readonly OutlineItem[], holder = ''): OutlineItem[] {
  const joined: OutlineItem[] = [];
  for (const item of items) {
    const last = joined.at(-1);
    if (item.role) joined.push({ ...item, children: thinned(item.children, `${item.name}\n${item.text}`) });
    else if (last && !last.role) last.text = firstChars(`${last.text} ${item.text}`, longest);
    else joined.push({ ...item });
  }
  const plain = (text: string) => oneLine(text).toLowerCase();
  const around = holder.split('\n').map(plain);
  return joined.filter(({ role, text }, index) => {
    if (role) return true;
    const said = plain(text);
    const isNext = (other: OutlineItem | undefined) => Boolean(other?.role) && plain(other?.name ?? '') === said;
    return !(around.some((one) => one.includes(said)) || isNext(joined[index - 1]) || isNext(joined[index + 1]));
  });
}

/** "[checked] [required]": what the browser says of an element's state. */
function stateMarks(properties: ReadonlyMap<string, unknown>): string {
  const get = (name: string) => properties.get(name);
  const isOn = (name: string) => get(name) === true || get(name) === 'true';
  const mixed = (name: string) => (get(name) === 'mixed' ? `[${name}=mixed]` : isOn(name) && `[${name}]`);
  const plain = (name: string) => get(name) === true && `[${name}]`;
  const marks = [
    mixed('checked'),
    mixed('pressed'),
    plain('selected'),
    get('expanded') !== undefined && (isOn('expanded') ? '[expanded]' : '[expanded=false]'),
    typeof get('level') === 'number' && `[level=${get('level')}]`,
    ...['disabled', 'required', 'readonly'].map(plain),
    ![undefined, false, 'false'].includes(get('invalid') as never) && '[invalid]',
    ...['focused', 'modal'].map(plain),
  ];
  return marks.filter(Boolean).join(' ');
}
