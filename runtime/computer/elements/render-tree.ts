import { maskedField } from '../../../common/browser/closed-field.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import type { MaskedText } from '../../../common/portion.ts';
import {
  isSecretFieldLabel,
  isSecretFieldName,
  maskedFieldValue,
} from '../../../common/secrets/secret-field-labels.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { ElementRefs } from './element-refs.ts';

/** They are left out when they say nothing else. */
const quietRoles = new Set(['pane', 'group', 'custom', 'text', 'image', 'separator', 'thumb', 'unknown']);

const shortValue = 300;

/** Before a cut, which could leave half a secret: that would no longer be known for one. */
type Mask = (text: string) => MaskedText;

/** A window as agents read it: a line for each element that matters. */
export function renderTree(
  nodes: UiNode[],
  hwnd: number,
  refs: ElementRefs,
  mask: Mask,
): { text: string; count: number } {
  const lines: string[] = [];
  /** Of each node, how deep its children stand. */
  const inner: number[] = [];
  for (const [at, node] of nodes.entries()) {
    const depth = node.p >= 0 && node.p < at ? (inner[node.p] ?? 0) : 0;
    const shown = at === 0 || isTelling(node);
    inner.push(shown ? depth + 1 : depth);
    if (shown) lines.push(`${'  '.repeat(depth)}${nodeLine(node, refs.refOf(hwnd, node), mask)}`);
  }
  return { text: lines.join('\n'), count: lines.length };
}

function isTelling({ role, name, aid, value, secret, focused, patterns }: UiNode): boolean {
  // The lines between a toolbar's buttons say that they can be pressed.
  if (role === 'separator') return Boolean(name);
  return (
    Boolean(name || aid || value !== undefined || secret || focused || patterns.length > 0) || !quietRoles.has(role)
  );
}

/** What a field holds is shown up to `most` characters, and says so when it goes on. */
export function nodeLine(node: UiNode, ref: string, mask: Mask, most = shortValue): string {
  const { role, name, aid, toggle, expand, rect, patterns, value } = node;
  const others = patterns.filter((pattern) => pattern !== 'value' || (value === undefined && !node.secret));
  const [x, y, width, height] = rect ?? [0, 0, 0, 0];
  const hasPlace = width > 0 && height > 0 && !node.offscreen;
  return [
    `- ${role}`,
    name && quoted(cut(name, 200, mask)),
    `[ref=${ref}]`,
    aid && aid !== name && `#${cut(aid, 80, mask)}`,
    shownValue(node, mask, most),
    toggle && `[${toggle}]`,
    expand && expand !== 'leafnode' && `[${expand}]`,
    ...(['selected', 'focused', 'disabled', 'offscreen'] as const).map((flag) => node[flag] && `[${flag}]`),
    others.length > 0 && `(${others.join(',')})`,
    hasPlace && `@${Math.round(x + width / 2)},${Math.round(y + height / 2)}`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** A field that shows its password for a while is an ordinary one, but for what it is called. */
export function hidesValue({ role, name = '', aid = '' }: UiNode): boolean {
  return role === 'edit' && (isSecretFieldLabel(name) || isSecretFieldName(aid));
}

function shownValue(node: UiNode, mask: Mask, most: number): string | undefined {
  const { value, secret } = node;
  if (secret) return `= ${maskedField}`;
  if (value === undefined || value === '') return undefined;
  if (typeof value === 'number') return `= ${value}`;
  if (hidesValue(node)) return `= ${maskedFieldValue(value)}`;
  const shown = `= ${written(cut(value, most, mask))}`;
  if (value.length > most) return `${shown} [goes on: a search for it shows more]`;
  return node.cut ? `${shown} [goes on]` : shown;
}

/** An agent that changes a text writes it back whole, so its lines must not run into one. */
function written(value: string): string {
  return /[\r\n]/.test(value) ? JSON.stringify(value) : quoted(value);
}

export function cut(text: string, max: number, mask: Mask): string {
  return text.length > max ? firstChars(mask(text), max) : text;
}

function quoted(text: string): string {
  return `"${text.replace(/\s+/g, ' ').replaceAll('"', '\\"')}"`;
}

/** These browsers show their page to others late. */
export function chromeFrameNote(title: string, text: string): string | undefined {
  const browser = /Google Chrome\s*$/.test(title) ? 'Chrome' : /Microsoft\W+Edge\s*$/.test(title) ? 'Edge' : undefined;
  if (!browser || /^ *- document /m.test(text)) return undefined;
  return `This ${browser} window's UI tree holds its frame only: ${browser} puts the page document into it once the page has loaded in a window that is not covered.`;
}
