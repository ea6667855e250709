import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { computerActor } from '../computer-actor.ts';
import type { SeenElement } from '../elements/element-refs.ts';
import { sightOf } from '../sight/sight.ts';
import { seenElement } from './element-point.ts';

export interface WantedElement {
  ref?: string;
  window?: number;
  name?: string;
  automationId?: string;
  role?: string;
}

const mostShown = 10;

/** The one element that an agent means, by its ref or by what it is called. */
export async function findElement(context: ToolContext, wanted: WantedElement): Promise<SeenElement> {
  const { ref, window, name, automationId, role } = wanted;
  if (ref) {
    const text = `Unknown ref "${ref}". Observe again with computer.ui_tree and use a ref from that output.`;
    return seenElement(context, ref) ?? throwNotFoundText(text);
  }
  if (!name && !automationId && !role) {
    throwBadRequest(
      'This step needs a ref from computer.ui_tree, or a name/automationId with window; a window step takes the window id alone.',
    );
  }
  const { computer } = context.services;
  const looking = { window, sight: sightOf(context), signal: context.signal };
  const { hwnd = window ?? 0, nodes } = await computer.search({ ...looking, name, automationId, role, max: 100 });
  const called = ({ name: its = '' }: UiNode) => its.trim().toLowerCase() === name?.trim().toLowerCase();
  const exact = name ? nodes.filter(called) : [];
  const found = exact.length > 0 ? exact : nodes;
  // A field and its label are called the same.
  const usable = found.filter(({ disabled, offscreen, patterns }) => !disabled && !offscreen && patterns.length > 0);
  const [element, ...others] = usable.length > 0 ? usable : found;
  if (!element) throwNotFoundText('No element is called so in this window. Read it with computer.ui_tree.');
  if (others.length > 0) {
    const lines = [element, ...others]
      .slice(0, mostShown)
      .map((node) => computer.lineOf(node, hwnd, computerActor(context)));
    throw new OstrelError(
      'conflict',
      `${others.length + 1} elements match, so nothing was done. I name one by its ref:\n${lines.join('\n')}`,
    );
  }
  const { rid, rect, patterns } = element;
  return { hwnd, rid, name: element.name ?? '', role: element.role, rect, patterns };
}

export function isNotFound(error: unknown): boolean {
  return error instanceof OstrelError && error.code === 'not_found';
}

function throwNotFoundText(text: string): never {
  throw new OstrelError('not_found', text);
}
