import type { FilledField } from '../../../common/browser/element-facts.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { isSecretFieldLabel } from '../../../common/secrets/secret-field-labels.ts';
import { normalizeLabel, searchWords } from '../../consent/label-words.ts';
import { cardField, isWrittenText, pricedRows, wordsAround } from '../../consent/screen-words.ts';
import type { StepFacts } from '../../consent/step-facts.ts';

interface Touch {
  /** An element that was seen before. */
  rid?: string;
  at?: Point;
  typed?: string;
  /** Any text counts as one that may go out. */
  careful: boolean;
  /** The program keeps what is written on this PC. */
  keeps: boolean;
}

/** How browsers name the button of a field for files: "Invoice: March.pdf", "Photos: 3 files". */
const chosenFile = /^(?:(.*): )?([^:]+\.[\p{L}\d]{1,8}|\d+ (?:files|Dateien))$/u;

/** A person who cannot read all of it should know. */
const cutText = '…\n(There is more, which cannot be shown here: look at the window itself.)';

type Facts = Omit<StepFacts, 'action'>;

/** As pages call them. A group or a picture may be a button that was drawn. */
const roles: Record<string, string> = {
  ...{ button: 'button', splitbutton: 'button', hyperlink: 'link', menuitem: 'menuitem', edit: 'textbox' },
  ...{ checkbox: 'checkbox', radiobutton: 'radio', combobox: 'combobox', listitem: 'option', tabitem: 'tab' },
  ...{ treeitem: 'treeitem', dataitem: 'option', slider: 'slider', spinner: 'spinbutton' },
};

/** What a step in a window would touch, in the terms in which steps are judged; nothing where nothing is known. */
export function windowFacts(nodes: readonly UiNode[], touch: Touch): Facts | undefined {
  const { rid, at, typed = '', careful, keeps } = touch;
  const shown = nodes.filter(({ offscreen }) => !offscreen);
  const found = rid
    ? nodes.find((node) => node.rid === rid)
    : at
      ? touched(shown, at)
      : shown.findLast((one) => one.focused);
  if (!found) return undefined;
  const isField = found.role === 'edit';
  const isCut = !keeps && shown.some(({ cut }) => cut);
  const label = found.name ?? '';
  const texts = shown.filter(({ role, name }) => role !== 'edit' && name);
  const isSearch = searchWords.test(normalizeLabel(`${label} ${found.aid ?? ''}`));
  const fields = shown.flatMap((node) => filled(node, { careful, keeps, typed: node === found ? typed : '' }));
  return {
    role: isField && isSearch ? 'searchbox' : (roles[found.role] ?? ''),
    name: label,
    claimsRole: true,
    ...(isCut && { careful: true }),
    inForm: true,
    formHasPayment: shown.some(({ role, name = '', aid = '' }) => role === 'edit' && cardField.test(`${name} ${aid}`)),
    focusEditable: isField && !isSearch && !keeps && isWrittenText(label, `${found.value ?? ''}${typed}`),
    ...(!keeps && { nearbyText: nodes[0]?.name }),
    around: wordsAround(texts.map(({ name }) => name)),
    fields,
    cart: pricedRows(
      texts.flatMap(({ name = '', rect }) => (rect ? [{ text: name, top: rect[1], bottom: rect[1] + rect[3] }] : [])),
    ),
  };
}

/** The smallest element there that does something; else the smallest that is called something. */
function touched(nodes: readonly UiNode[], { x, y }: Point): UiNode | undefined {
  const there = nodes.filter(({ rect }) => {
    const [left, top, width, height] = rect ?? [0, 0, 0, 0];
    return x >= left && y >= top && x < left + width && y < top + height;
  });
  const area = ({ rect }: UiNode) => (rect ? rect[2] * rect[3] : Infinity);
  const smallest = (some: UiNode[]) => some.toSorted((one, other) => area(one) - area(other))[0];
  return (
    smallest(there.filter(({ patterns }) => patterns.length > 0)) ?? smallest(there.slice(1).filter(({ name }) => name))
  );
}

function filled(
  node: UiNode,
  { careful, keeps, typed }: Pick<Touch, 'careful' | 'keeps'> & { typed: string },
): FilledField[] {
  const { role, name = '', aid = '', secret, cut } = node;
  const [, field = '', file] = (role === 'button' && chosenFile.exec(name)) || [];
  if (file) return [{ label: field, value: file, file: true }];
  const value = String(node.value ?? '');
  if (role !== 'edit' || secret || isSecretFieldLabel(name) || isSecretFieldLabel(aid) || !(value || typed)) return [];
  const isSearch = searchWords.test(normalizeLabel(`${name} ${aid}`));
  const long = !keeps && !isSearch && (careful || cut || isWrittenText(name, value + typed));
  return [{ label: name || aid, value: cut ? `${value}${cutText}` : value, ...(long && { long }) }];
}
