import type { UiNode } from '../../../common/desktop/ui-node.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { isSecretFieldLabel, isSecretFieldName } from '../../../common/secrets/secret-field-labels.ts';
import { normalizeLabel, terms } from '../../consent/label-words.ts';
import { type ScreenElement, screenPage } from '../../consent/screen-page.ts';
import type { StepFacts } from '../../consent/step-facts.ts';
import { registrableDomain, siteHost } from '../../net/sites.ts';

export const wholeWindow = { depth: 40, maxNodes: 2000 };

interface Touch {
  /** An element that was seen before. */
  element?: Pick<UiNode, 'rid' | 'role' | 'name'>;
  at?: Point;
  typed?: string;
  /** Any text counts as one that may go out. */
  careful: boolean;
  /** The program keeps what is written on this PC. */
  keeps: boolean;
  /** It shows pages or letters of others, which its own buttons do not belong to. */
  showsOthers: boolean;
  /** Letters are written there. */
  isMail?: boolean;
  /** What stands in the other windows that belong to this one. */
  beside?: readonly (readonly UiNode[])[];
}

/** How browsers name the button of a field for files: "Invoice: March.pdf", "Photos: 3 files". */
const chosenFile = /^(?:(.*): )?([^:]+\.[\p{L}\d]{1,8}|\d+ (?:files|Dateien))$/u;

/** As pages call them. A group or a picture may be a button that was drawn. */
const roles: Record<string, string> = {
  button: 'button',
  splitbutton: 'button',
  hyperlink: 'link',
  menuitem: 'menuitem',
  edit: 'textbox',
  checkbox: 'checkbox',
  radiobutton: 'radio',
  combobox: 'combobox',
  listitem: 'option',
  tabitem: 'tab',
  treeitem: 'treeitem',
  dataitem: 'option',
  slider: 'slider',
  spinner: 'spinbutton',
  document: 'document',
  scrollbar: 'scrollbar',
};
/** They show another part of what is there, but for those of a drop-down. */
const views = new Set(['tabitem', 'treeitem', 'listitem', 'dataitem']);
/** They are called by what they hold. */
const frames = new Set(['window', 'document', 'pane', 'group']);

/** What a step in a window would touch, in the terms in which steps are judged. */
export function windowFacts(nodes: readonly UiNode[], touch: Touch): Omit<StepFacts, 'action'> {
  const { element, at, typed, careful, keeps, showsOthers, isMail, beside = [] } = touch;
  const shown = nodes.filter(({ offscreen }) => !offscreen);
  const found = element
    ? (nodes.find(({ rid }) => rid === element.rid) ?? shown.find((node) => isAlike(node, element)))
    : at
      ? touched(shown, at)
      : shown.findLast(({ focused }) => focused);
  const isNear = (node: UiNode) => !found || !showsOthers || pageOf(nodes, node) === pageOf(nodes, found);
  const isRepeated = (node: UiNode, from = nodes) =>
    node.role === 'edit'
      ? isInDropDown(from, node)
      : above(from, node).some(({ role, name }) => !frames.has(role) && name?.includes(node.name ?? ''));
  const part = shown.filter((node) => node === found || (isNear(node) && !isRepeated(node)));
  const elements = new Map(part.map((node) => [node, readNode(node, part)]));
  const own = found && elements.get(found);
  if (own && found.role === 'edit' && !isSecret(found)) own.typed = typed;
  const others = beside.flatMap((all) =>
    all.filter((node) => !isRepeated(node, all)).map((node) => readNode(node, all)),
  );
  // As against a line in a chat, which Enter sends.
  const hasSubject = shown.some(isSubject);
  const isCut = !keeps && shown.some(({ cut }) => cut);
  return {
    ...(own
      ? { role: roleOf(nodes, found) ?? own.role, name: own.name }
      : element
        ? { role: 'button', name: element.name }
        : { unread: true as const }),
    claimsRole: true,
    ...(isCut && { careful: true }),
    inForm: true,
    // What can be chosen there is not told, but letters choose it.
    ...(found?.role === 'combobox' && !found.patterns.includes('value') && { options: [] }),
    ...(found && (found.expand || isView(nodes, found)) && { folds: true as const }),
    ...(!keeps && { nearbyText: nodes[0]?.name }),
    ...screenPage({
      elements: [...elements.values(), ...others.filter(({ role }) => role !== 'button')],
      touched: own,
      careful,
      keeps,
    }),
    isLetter: isMail || hasSubject,
    ...(isMail && hasSubject && found?.multiline && { breaksLines: true as const, focusEditable: true }),
  };
}

/** The site that a browser shows, by its address bar. */
export function siteIn(nodes: readonly UiNode[]): string | undefined {
  return registrableDomain(hostIn(nodes) ?? '');
}

export function hostIn(nodes: readonly UiNode[]): string | undefined {
  const addresses = nodes.filter((node) => node.role === 'edit' && !pageOf(nodes, node));
  return addresses.map(({ value = '' }) => siteHost(String(value))).find(Boolean);
}

/** What stands at the top of a drop-down says what is chosen there, as the drop-down does itself. */
export function isInDropDown(nodes: readonly UiNode[], { p, value }: UiNode): boolean {
  const above = nodes[p];
  return above?.role === 'combobox' && above.value === value;
}

function isSubject({ role, name = '', aid = '' }: UiNode): boolean {
  return role === 'edit' && /^(?:subject|betreff)(?!\p{L})/u.test(normalizeLabel(name || aid));
}

export function readNode(node: UiNode, beside: readonly UiNode[]): ScreenElement {
  const { name = '', aid = '', role, value, toggle, selected, cut, multiline, rect } = node;
  // A window's title may name the price, but stands in no row with others.
  const place = rect && node.p >= 0 && { top: rect[1], bottom: rect[1] + rect[3] };
  const [, field = '', file] = (role === 'button' && chosenFile.exec(name)) || [];
  if (file) return { role: 'button', name: field, value: file, file: true, ...place };
  if (role !== 'edit') {
    const isOn = toggle === 'on' || (role === 'radiobutton' && selected);
    const chosen = role === 'combobox' ? value : undefined;
    return { role: roles[role] ?? '', name, value: isOn ? '✓' : chosen?.toString(), ...place };
  }
  const isSearch = terms.search.test(normalizeLabel(`${name} ${aid}`));
  return {
    role: isSearch ? 'searchbox' : 'textbox',
    name: name || labelBeside(node, beside) || aid,
    ...(!isSecret(node) && { value: value?.toString(), cut, multiline }),
    ...place,
  };
}

function isSecret({ name = '', aid = '', secret }: UiNode): boolean {
  return secret || isSecretFieldLabel(name) || isSecretFieldName(aid);
}

/** Some programs make an element anew for whoever looks. */
function isAlike({ role, name = '' }: UiNode, element: Pick<UiNode, 'role' | 'name'>): boolean {
  return role === element.role && name === element.name;
}

/** The smallest element there that does something; else the smallest that is called something. */
function touched(nodes: readonly UiNode[], { x, y }: Point): UiNode | undefined {
  const there = nodes.filter(({ rect }) => {
    const [left, top, width, height] = rect ?? [0, 0, 0, 0];
    return x >= left && y >= top && x < left + width && y < top + height;
  });
  const area = ({ rect }: UiNode) => (rect ? rect[2] * rect[3] : Infinity);
  const smallest = (some: UiNode[]) => some.toSorted((one, other) => area(one) - area(other))[0];
  // A page takes any click, and what it does with one depends on the words there.
  const acting = there.filter(({ role, patterns }) => patterns.length > 0 && role !== 'document');
  return smallest(acting) ?? smallest(there.slice(1).filter(({ name }) => name));
}

/** Many programs don't say which label belongs to a field: it stands before it, or above. */
function labelBeside({ rect }: UiNode, nodes: readonly UiNode[]): string | undefined {
  if (!rect) return undefined;
  const [x, y, , height] = rect;
  const labels = nodes.flatMap(({ role, name: said, value, rect: place }) => {
    // Whether an address gets a copy is chosen before it: "Cc:".
    const chosen = role === 'combobox' && /:\s*$/.test(String(value)) ? String(value) : undefined;
    const name = role === 'text' ? said : chosen;
    if (!name || !place) return [];
    const isBefore = place[0] < x && Math.abs(place[1] + place[3] / 2 - y - height / 2) < height / 2;
    const isAbove = Math.abs(place[0] - x) < height && place[1] < y && y - place[1] - place[3] < height;
    return isBefore || isAbove ? [{ name, far: isBefore ? x - place[0] : 1000 + y - place[1] }] : [];
  });
  return labels.sort((one, other) => one.far - other.far)[0]?.name;
}

function isView(nodes: readonly UiNode[], node: UiNode): boolean {
  return views.has(node.role) && !isChoice(nodes, node);
}

/** Whether it stands in a drop-down. */
function isChoice(nodes: readonly UiNode[], node: UiNode): boolean {
  return above(nodes, node).some((one) => one.role === 'combobox' || (one.p < 0 && one !== nodes[0]));
}

/** Programs call what can be chosen in a list and in a menu alike. */
function roleOf(nodes: readonly UiNode[], node: UiNode): string | undefined {
  if (node.role === 'menuitem' && above(nodes, node).some(({ role }) => role === 'combobox')) return 'option';
  return roles[node.role] === 'option' && isView(nodes, node) ? 'treeitem' : undefined;
}

/** The outermost page that the element stands in. */
function pageOf(nodes: readonly UiNode[], node: UiNode): UiNode | undefined {
  return [node, ...above(nodes, node)].findLast(({ role }) => role === 'document');
}

function above(nodes: readonly UiNode[], node: UiNode): UiNode[] {
  const found: UiNode[] = [];
  for (let up = nodes[node.p]; up && found.length < nodes.length; up = nodes[up.p]) found.push(up);
  return found;
}
