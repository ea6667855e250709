import { oneLine } from '../../../common/text/cut-text.ts';
import type { PhoneNode, PhonePoint, PhoneTree } from '../phone-records.ts';

const mostLines = 400;

/**
 * The screen as an agent reads it: `- Button "Send" #send (tap) @540,700`, indented by what holds what. No text is cut here,
 * where nothing is masked yet.
 */
export function renderScreen(nodes: readonly PhoneNode[]): Pick<PhoneTree, 'text' | 'count' | 'truncated'> {
  const lines: string[] = [];
  const levels: number[] = [];
  let truncated = false;
  for (const node of nodes) {
    const parent = nodes[node.parent];
    const level = parent ? (levels[node.parent] ?? 0) + (saysSomething(parent) ? 1 : 0) : 0;
    levels.push(level);
    if (!saysSomething(node)) continue;
    if (lines.length < mostLines) lines.push(`${'  '.repeat(level)}- ${lineOf(node)}`);
    else truncated = true;
  }
  return { text: lines.join('\n'), count: lines.length, truncated };
}

export function centerOf([left, top, right, bottom]: NonNullable<PhoneNode['bounds']>): PhonePoint {
  return { x: Math.round((left + right) / 2), y: Math.round((top + bottom) / 2) };
}

/** Wrappers do not. */
function saysSomething({ text, desc, clickable, scrollable, checkable, focused, id }: PhoneNode): boolean {
  const hasName = id !== undefined && !id.endsWith(':id/content');
  return Boolean(text || desc || clickable || scrollable || checkable || focused || hasName);
}

function lineOf(node: PhoneNode): string {
  const { text, desc, id, cls, bounds, checkable, checked, clickable, scrollable } = node;
  const center = bounds && centerOf(bounds);
  const actions = [clickable && 'tap', scrollable && 'scroll', checkable && (checked ? 'checked' : 'unchecked')];
  return [
    cls ?? 'View',
    text && `"${oneLine(text)}"`,
    desc && desc !== text && `(${oneLine(desc)})`,
    id && `#${id.replace(/^[^:]*:id\//, '')}`,
    actions.some(Boolean) && `(${actions.filter(Boolean).join()})`,
    center && `@${center.x},${center.y}`,
    node.enabled === false && '[disabled]',
    node.focused && '[focused]',
    node.selected && '[selected]',
  ]
    .filter(Boolean)
    .join(' ');
}
