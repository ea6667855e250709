import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { entryOf } from '../../platform/linux/services/bus.ts';
import type { Accessibility, Ref } from './accessibility.ts';
import { chosenIn } from './drop-down.ts';
import { role, roleName, state } from './roles.ts';

const maxText = 300;
/** What is written in a field may be sent, and the person reads all of it before. */
const maxWritten = 20_000;
const onScreen = 0;
/** Where programs say that something is which they don't show. */
const nowhere = -(2 ** 31);
const labelledBy = 2;
/** What a program puts in place of a picture in its text. */
const pictureMark = '\ufffc';
const pressable = new Set(['button', 'hyperlink', 'menuitem', 'splitbutton', 'combobox']);
const selectable = new Set(['radiobutton', 'tabitem', 'listitem', 'treeitem', 'dataitem']);
const toggles: ReadonlySet<number> = new Set([role.checkBox, role.toggleButton, role.checkMenuItem]);
/** Some programs give every button and pane a number. */
const measured = new Set(['slider', 'spinner', 'progressbar']);
const boxed = new Set(['pane', 'group', 'separator']);

export interface Element {
  ref: Ref;
  role: number;
  node: UiNode;
  has(bit: number): boolean;
  childCount: number;
}

export interface Basics {
  ref: Ref;
  role: number;
  has(bit: number): boolean;
}

/** Enough to know whether an element matters. */
export async function readBasics(a11y: Accessibility, ref: Ref): Promise<Basics> {
  const [[states], [number]] = await Promise.all([
    a11y.ask(ref, 'Accessible', 'GetState'),
    a11y.ask(ref, 'Accessible', 'GetRole'),
  ]);
  const [low = 0, high = 0] = Array.isArray(states) ? states.map(Number) : [];
  return { ref, role: Number(number), has: (bit) => ((bit < 32 ? low >>> bit : high >>> (bit - 32)) & 1) === 1 };
}

export async function readElement(a11y: Accessibility, basics: Basics): Promise<Element> {
  const { ref, has } = basics;
  const [about, [faces]] = await Promise.all([
    a11y.properties(ref, 'Accessible'),
    a11y.ask(ref, 'Accessible', 'GetInterfaces'),
  ]);
  const can = new Set(Array.isArray(faces) ? faces.map((face) => String(face).slice('org.a11y.atspi.'.length)) : []);
  const kind = roleName(basics.role);
  const isSecret = basics.role === role.passwordText;
  const isCell = kind === 'dataitem';
  const isEdit = kind === 'edit' || (has(state.editable) && can.has('Text') && !isCell);
  const ownName = textOf(entryOf(about, 'Name'));
  // A drop-down calls itself by what it stands at.
  const isBare = (!ownName || kind === 'combobox') && !boxed.has(kind);
  const [rect, written, number, label] = await Promise.all([
    can.has('Component') ? readPlace(a11y, ref) : undefined,
    can.has('Text') && !isSecret && (isEdit || isCell || isBare)
      ? readStart(a11y, ref, isEdit ? maxWritten : maxText)
      : undefined,
    can.has('Value') && measured.has(kind)
      ? a11y.property(ref, 'Value', 'CurrentValue').catch(() => undefined)
      : undefined,
    isBare ? readLabel(a11y, ref) : '',
  ]);
  const text = written?.text;
  const name = (kind === 'combobox' && label) || ownName || label || (isEdit ? '' : textOf(text));
  const aid = textOf(entryOf(about, 'AccessibleId'));
  const isToggle = toggles.has(basics.role);
  const chosen = kind === 'combobox' && !isEdit && can.has('Selection') ? await chosenIn(a11y, ref) : undefined;
  const value = isEdit || (isCell && text !== name) ? text : typeof number === 'number' ? number : chosen;
  const patterns = [
    can.has('Action') &&
      !isToggle &&
      (pressable.has(kind) || (has(state.focusable) && !isEdit && !selectable.has(kind))) &&
      'invoke',
    (isEdit || kind === 'slider' || kind === 'spinner') && 'value',
    isToggle && 'toggle',
    (selectable.has(kind) || kind === 'combobox' || has(state.selectable)) && 'select',
    has(state.expandable) && 'expand',
  ].filter((pattern) => pattern !== false);
  const isUsable = has(state.sensitive) || has(state.enabled);
  const isOn = has(state.checked) || has(state.pressed);
  const node: UiNode = {
    d: 0,
    p: -1,
    rid: ref.name + ref.path,
    role: isEdit ? 'edit' : kind,
    ...(name && { name }),
    ...(aid && { aid }),
    ...(rect && { rect }),
    ...(!isUsable && patterns.length > 0 && { disabled: true }),
    ...(!has(state.showing) && { offscreen: true }),
    ...(has(state.focused) && { focused: true }),
    ...((has(state.selected) || (basics.role === radioButton && isOn)) && { selected: true }),
    patterns,
    ...(isSecret ? { secret: true } : value !== undefined && { value }),
    ...(isEdit && written?.isCut && { cut: true }),
    ...(isEdit && has(state.multiLine) && { multiline: true }),
    ...(isToggle && { toggle: has(state.indeterminate) ? 'indeterminate' : isOn ? 'on' : 'off' }),
    ...(has(state.expandable) && { expand: has(state.expanded) ? 'expanded' : 'collapsed' }),
  };
  return { ...basics, node, childCount: Number(entryOf(about, 'ChildCount') ?? 0) };
}

const radioButton = 44;

export async function readPlace(a11y: Accessibility, ref: Ref): Promise<UiNode['rect']> {
  const [extents] = await a11y.ask(ref, 'Component', 'GetExtents', 'u', onScreen).catch(() => []);
  const [x = 0, y = 0, width = 0, height = 0] = Array.isArray(extents) ? extents.map(Number) : [];
  return width > 0 && height > 0 && x !== nowhere ? [x, y, width, height] : undefined;
}

export async function isEmptyCell(a11y: Accessibility, { ref, has }: Basics): Promise<boolean> {
  return !has(state.focused) && (await a11y.property(ref, 'Text', 'CharacterCount').catch(() => 1)) === 0;
}

async function readStart(a11y: Accessibility, ref: Ref, most: number): Promise<{ text: string; isCut: boolean }> {
  // Some programs give nothing when they are asked for more than there is.
  const length = Number(await a11y.property(ref, 'Text', 'CharacterCount').catch(() => 0));
  if (length <= 0) return { text: '', isCut: false };
  const [text] = await a11y.ask(ref, 'Text', 'GetText', 'ii', 0, Math.min(length, most)).catch(() => []);
  return { text: textOf(text), isCut: length > most };
}

/** A field's own name is mostly empty. */
async function readLabel(a11y: Accessibility, ref: Ref): Promise<string> {
  const [relations] = await a11y.ask(ref, 'Accessible', 'GetRelationSet').catch(() => []);
  const found = Array.isArray(relations)
    ? relations.find((one) => Array.isArray(one) && one[0] === labelledBy)
    : undefined;
  const [target] = found?.[1] ?? [];
  if (!Array.isArray(target)) return '';
  return textOf(
    await a11y.property({ name: String(target[0]), path: String(target[1]) }, 'Accessible', 'Name').catch(() => ''),
  );
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.replaceAll(pictureMark, '').trim() : '';
}
