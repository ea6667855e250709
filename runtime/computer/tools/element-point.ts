import type { Box } from '../../../common/desktop/hands.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { computerActor } from '../computer-actor.ts';
import type { SeenElement } from '../elements/element-refs.ts';

interface ElementPoint {
  ref: string;
  x?: number;
  y?: number;
}

export function seenElement(context: ToolContext, ref: string): SeenElement | undefined {
  return context.deviceId ? undefined : context.services.computer.element(ref, computerActor(context));
}

/** Such as 'button "Save"', or the ref where nothing is known of it. */
export function elementLabel(context: ToolContext, ref: string): string {
  const { role, name } = seenElement(context, ref) ?? {};
  return role ? [role, name && `"${name.slice(0, 60)}"`].filter(Boolean).join(' ') : ref;
}

/** The point of the screen that an agent means within an element. */
export function pointIn(context: ToolContext, { ref, x = 0.5, y = 0.5 }: ElementPoint): Point {
  const { rect } = seenElement(context, ref) ?? {};
  if (!rect) {
    const text = `Unknown ref "${ref}" or no position for it. Observe again with computer.ui_tree and use a ref from that output.`;
    throw new OstrelError('not_found', text);
  }
  return pointInBox(rect, x, y);
}

function pointInBox([left, top, width, height]: Box, x: number, y: number): Point {
  if (!(width > 0 && height > 0)) {
    throwUnavailable(
      'This element has no position on the screen (hidden or off-screen). Scroll it into view and observe again.',
    );
  }
  for (const [name, value] of Object.entries({ x, y })) {
    if (!(value >= 0 && value <= 1)) throwBadRequest(`${name} is a fraction from 0 to 1.`);
  }
  // The far edge belongs to the last pixel within.
  const within = (start: number, length: number, part: number) =>
    Math.round(Math.min(start + length - 1, Math.max(start, start + length * part)));
  return { x: within(left, width, x), y: within(top, height, y) };
}
