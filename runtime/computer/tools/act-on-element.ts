import {
  type ActArgs,
  type ElementAction,
  type ElementState,
  isGone,
  type Outcome,
} from '../../../common/desktop/hands.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import type { MotionStyle } from '../../../common/pointer/timed-point.ts';
import { maskedFieldValue } from '../../../common/secrets/secret-field-labels.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { computerActor } from '../computer-actor.ts';
import type { ComputerUse } from '../computer-use.ts';
import type { SeenElement } from '../elements/element-refs.ts';
import { cut, hidesValue } from '../elements/render-tree.ts';
import { whyNotFree } from '../sharing/not-free.ts';
import { sightOf } from '../sight/sight.ts';
import { findElement, isNotFound, type WantedElement } from './find-element.ts';

const unknown = ' (now unknown: its program does not tell)';

export interface ElementStep extends WantedElement {
  action: ElementAction;
  value?: string;
  expect?: ElementState;
  motion?: MotionStyle;
}

export interface ElementResult extends Partial<Checks> {
  /** Another than the one asked for, when the mouse was not free. */
  action: ElementAction;
  note?: string;
  shared?: string;
  /** In words: 'button "Save"'. */
  target: string;
  window: number;
  /** The element as it is now, as a line. */
  after?: string;
  /** Absent while nobody can tell. */
  exists?: boolean;
  /** The title of the window in front. */
  foreground?: string;
}

const clicks: Partial<Record<ElementAction, { button: 'left' | 'right'; count: number }>> = {
  click: { button: 'left', count: 1 },
  double_click: { button: 'left', count: 2 },
  right_click: { button: 'right', count: 1 },
};

/** Acts on an element by itself where that goes, else with the mouse, and reads it again. */
export async function actOnElement(
  context: ToolContext,
  step: ElementStep,
  /** Asked before anything is done. */
  approve: (element: SeenElement) => Promise<void> = async () => {},
): Promise<ElementResult> {
  const { computer } = context.services;
  const asking = { caller: computerActor(context), signal: context.signal };
  const { value, expect, motion } = step;
  const isOfWindow = step.action.startsWith('window_') && step.window !== undefined && !step.ref;
  const element = isOfWindow ? undefined : await findElement(context, step);
  const window = element?.hwnd || step.window || 0;
  if (element) await approve(element);

  const { action, note } = await possibleAction(context, step.action, element);
  const click = clicks[action];
  const path =
    click && element?.rect && motion !== 'instant'
      ? await computer.input.planElementClick(element.rect, { motion, ...click })
      : undefined;
  const args: ActArgs = {
    hwnd: window,
    ...(element && { rid: element.rid, expectName: element.name, expectRole: element.role }),
    action,
    value,
    expect,
    path: path?.args,
  };
  if (path) computer.input.showClick(asking.caller, path.at, path.path);
  const usesHands = click !== undefined || action === 'focus' || action.startsWith('window_');
  const send = (found?: SeenElement) => {
    const sent = found ? { ...args, rid: found.rid } : args;
    const turn = { ...asking, window: window || undefined, inputMs: path?.ms };
    return usesHands ? computer.input.send('act', sent, turn) : computer.helper.call('act', sent, asking);
  };
  const answer = await send().catch(async (error) => {
    const found = isNotFound(error) && element && (await findAgain(context, element));
    if (!found) throw error;
    return send(found);
  });
  const done = { ...answer, ...(element && (await withoutTwin(context, element, answer))) };

  const after = done.element?.role === 'unknown' && !done.element.name ? undefined : done.element;
  const exists = done.exists ?? (after && true);
  const shared = computer.windowMemory.use(asking.caller, window);
  return {
    action,
    note,
    ...(shared && { shared }),
    target: element
      ? [element.role, element.name && `"${element.name}"`].filter(Boolean).join(' ')
      : `window ${window}`,
    window,
    after: after && computer.lineOf(after, window, asking.caller),
    exists,
    foreground: done.foreground?.title,
    ...(expect && checkExpectations(expect, { element: after, exists }, computer.mask)),
  };
}

/**
 * Some programs make an element anew for whoever looks. One that was seen beside it is another: of two rows with a "Delete",
 * the second stays when the first is gone.
 */
async function findAgain(context: ToolContext, { hwnd: window, name, role }: SeenElement) {
  const found = name ? await findElement(context, { window, name, role }).catch(() => undefined) : undefined;
  const isOther = !found || context.services.computer.hasSeen(found, computerActor(context));
  return isOther || found.name !== name ? undefined : found;
}

/**
 * For what became of an element, a program's answer may hold one that is only called the same. One that was seen before is
 * none that was made anew in its place.
 */
async function withoutTwin(
  context: ToolContext,
  { hwnd: window, rid, name, role }: SeenElement,
  { element: told }: Outcome,
): Promise<Outcome | undefined> {
  const { computer } = context.services;
  const hasSeen = (node: UiNode) => computer.hasSeen({ hwnd: window, rid: node.rid }, computerActor(context));
  if (!told || told.rid === rid || !hasSeen(told)) return undefined;
  const looking = { window, sight: sightOf(context), signal: context.signal };
  const found = await computer.search({ ...looking, name, role, max: 100 }).catch(() => undefined);
  const anew = found?.nodes.filter((node) => node.name === name && node.role === role && !hasSeen(node)) ?? [];
  if (anew.length === 1) return { element: anew[0], exists: true };
  return { element: undefined, exists: anew.length === 0 && found?.truncated === false ? false : undefined };
}

/** While the mouse is not free, a plain click is what the element does by itself. */
async function possibleAction(
  context: ToolContext,
  action: ElementAction,
  element: SeenElement | undefined,
): Promise<{ action: ElementAction; note?: string }> {
  const { input, lease } = context.services.computer;
  const asking = { caller: computerActor(context), signal: context.signal };
  if (action.startsWith('window_')) lease.check(asking.caller);
  if (!clicks[action] && action !== 'focus') return { action };
  try {
    await input.checkFree(asking);
    return { action };
  } catch (error) {
    const why = whyNotFree(error);
    const own = why && action === 'click' && element && ownAction(element);
    if (!own) throw error;
    const note = `Ran ${own} instead of ${action}: ${why}, so this step used the element's own ${own} action and left the mouse alone.`;
    return { action: own, note };
  }
}

function ownAction({ role, patterns = [] }: SeenElement): ElementAction | undefined {
  const byRole: Record<string, ElementAction> = {
    button: 'invoke',
    hyperlink: 'invoke',
    menuitem: 'invoke',
    checkbox: 'toggle',
    radiobutton: 'select',
    tabitem: 'select',
    listitem: 'select',
    treeitem: 'select',
    dataitem: 'select',
  };
  const own = byRole[role];
  return own && patterns.includes(own) ? own : undefined;
}

interface Checks {
  verified: boolean;
  /** A line for each thing that was expected. */
  checks: string[];
}

/** Whether an element or a window became what an agent expected. */
function checkExpectations(
  { gone, value, toggle, expanded, selected }: ElementState,
  outcome: Outcome,
  mask: ComputerUse['mask'],
): Checks {
  const { element } = outcome;
  const isNow = isGone(outcome);
  const now = String(element?.value ?? '');
  const shown = element && hidesValue(element) ? maskedFieldValue(now) : cut(now, 300, mask);
  const isExpanded = element?.expand === 'expanded';
  const checks: [expected: unknown, isSo: boolean, text: string][] = [
    [gone, gone === isNow, `${gone ? 'element is gone' : 'element still exists'}${isNow === undefined ? unknown : ''}`],
    [value, element !== undefined && now === value, `value is "${value}" (now "${shown}")`],
    [toggle, element?.toggle === toggle, `toggle is ${toggle} (now ${element?.toggle ?? 'unknown'})`],
    [
      expanded,
      element !== undefined && isExpanded === expanded,
      `element is ${expanded ? 'expanded' : 'collapsed'} (now ${element?.expand ?? 'unknown'})`,
    ],
    [
      selected,
      element !== undefined && (element.selected ?? false) === selected,
      `element is ${selected ? 'selected' : 'not selected'}`,
    ],
  ];
  const given = checks.filter(([expected]) => expected !== undefined);
  return {
    verified: given.every(([, isSo]) => isSo),
    checks: given.map(([, isSo, text]) => `${isSo ? 'ok' : 'FAILED'}: ${text}`),
  };
}
