import { attempt } from '../../../common/attempt.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { textResult, withLine } from '../../tools/tool-result.ts';
import { computerActor } from '../computer-actor.ts';
import { approveScreenStep } from '../consent/approve-screen-step.ts';
import { secureDesktopText } from '../windows/broker/secure-desktop-text.ts';
import { elementLabel, pointIn, seenElement } from './element-point.ts';
import { knownWindowsAt } from './known-windows.ts';
import { screenTool } from './screen-tool.ts';
import { buttonField, coordsField, elementPointField, motionField } from './tool-fields.ts';

const place = is.number().maybe();

export const clickTool = screenTool({
  name: 'computer.click',
  description:
    'Clicks at a screen point; button none only moves the pointer. An element with a ref I act on with computer.act.',
  fields: {
    x: is.number(),
    y: is.number(),
    button: is.oneOf(['left', 'right', 'middle', 'none']).maybe(),
    count: is.integer(1, 3).maybe().about('2 = double-click.'),
    coords: coordsField,
    motion: motionField,
  },
  does: 'sends',
  shows: 'inside',
  waitFor: 'screen',
  windows: (at, context) => windowsUnder(context, at.coords, at),
  summary({ x, y, button = 'left', count = 1 }) {
    if (button === 'none') return `Move the pointer to ${x},${y}`;
    return `Click at ${x},${y}${button === 'left' ? '' : ` with the ${button} button`}${times(count)}`;
  },
  given: () => '',
  reversible: ({ button }) => button === 'none',
  isBlind: ({ button }) => button !== 'none',
  async run({ button = 'left', count = 1, ...at }, context) {
    const { services, signal, status } = context;
    const { input } = services.computer;
    const asking = { ...at, caller: computerActor(context), signal };
    if (button === 'none') {
      const { x, y, shared } = await input.move(asking);
      return withLine(textResult(`Pointer at screen ${x},${y}.`), shared);
    }
    status('clicking');
    const action = button === 'right' ? 'right_click' : 'click';
    const target = await approveScreenStep(context, { action, at: input.toScreen(asking) });
    const { x, y, shared } = await input.click({ ...asking, button, count, target });
    const clicked = textResult(
      `Clicked ${button}${times(count)} at screen ${x},${y}. Not verified – observe the result.`,
    );
    return withLine(withLine(clicked, secureDesktopText(services.computer, 'clicked')), shared);
  },
});

function times(count: number): string {
  return count > 1 ? ` ×${count}` : '';
}

/** Those that a mouse touches at these points. */
function windowsUnder(context: ToolContext, coords: 'screen' | 'screenshot' | undefined, ...points: Point[]) {
  const { services } = context;
  const caller = computerActor(context);
  const there = attempt(() => points.map(({ x, y }) => services.computer.input.toScreen({ x, y, coords, caller })));
  return there ? knownWindowsAt(services, ...there) : [undefined];
}

export const scrollTool = screenTool({
  name: 'computer.scroll',
  description:
    'Scrolls with the mouse wheel over an element, at a point, or where the pointer is. For lists that support it, computer.act scroll is more precise.',
  fields: {
    dy: is.integer(-50, 50).maybe().about('Notches; positive is down.'),
    dx: is.integer(-50, 50).maybe().about('Notches; positive is right.'),
    x: place,
    y: place,
    coords: coordsField,
    at: elementPointField,
    motion: motionField,
  },
  does: 'sends',
  shows: 'inside',
  waitFor: 'screen',
  windows({ at, x, y, coords }, context) {
    if (at) return [seenElement(context, at.ref)?.hwnd];
    return x === undefined || y === undefined ? [undefined] : windowsUnder(context, coords, { x, y });
  },
  summary: ({ dx = 0, dy = 0, at }, context) =>
    `Scroll ${dy}/${dx}${at ? ` over ${elementLabel(context, at.ref)}` : ''}`,
  reversible: true,
  async run({ at, x, y, coords, ...turn }, context) {
    if (!at && (x === undefined) !== (y === undefined)) throwBadRequest('Give both x and y, or neither.');
    const given = x !== undefined && y !== undefined ? { x, y } : undefined;
    const asking = { ...turn, caller: computerActor(context), signal: context.signal };
    const over = at ? { at: pointIn(context, at) } : { at: given, coords };
    const reached = await context.services.computer.input.scroll({ ...asking, ...over });
    return withLine(textResult('Scrolled. Observe again to see what is visible now.'), reached?.shared);
  },
});

export const dragTool = screenTool({
  name: 'computer.drag',
  description:
    'Drags smoothly between elements, by an offset, or between points. It suits timelines, sliders and selections; durationMs sets the speed.',
  fields: {
    x1: place,
    y1: place,
    x2: place,
    y2: place,
    from: elementPointField,
    to: elementPointField,
    by: is
      .record({ dx: is.integer(-10_000, 10_000), dy: is.integer(-10_000, 10_000) })
      .maybe()
      .about('Screen pixels from the start.'),
    durationMs: is.integer(50, 10_000).maybe(),
    button: buttonField,
    coords: coordsField,
    motion: motionField,
  },
  does: 'sends',
  shows: 'inside',
  waitFor: 'screen',
  windows({ from, to, x1 = 0, y1 = 0, x2 = 0, y2 = 0, coords }, context) {
    if (!from) return windowsUnder(context, coords, { x: x1, y: y1 }, { x: x2, y: y2 });
    return [from, to ?? from].map(({ ref }) => seenElement(context, ref)?.hwnd);
  },
  summary({ from, to, by, ...points }, context) {
    if (!from) {
      const [start, end] = dragPoints(points);
      return `Drag from ${start.x},${start.y} to ${end.x},${end.y}`;
    }
    const where = to ? `onto ${elementLabel(context, to.ref)}` : `by ${by?.dx ?? 0},${by?.dy ?? 0} px`;
    return `Drag ${elementLabel(context, from.ref)} ${where}`;
  },
  isBlind: ({ from }) => !from,
  async run({ from, to, by, durationMs, button, coords, motion, ...points }, context) {
    const { services, signal, status } = context;
    const { input } = services.computer;
    const asking = { caller: computerActor(context), signal };
    const ends = (): [Point, Point] => {
      if (from) {
        if (!to === !by) throwBadRequest('With from, give either to (an element) or by (dx, dy).');
        const start = pointIn(context, from);
        if (to) return [start, pointIn(context, to)];
        const { dx = 0, dy = 0 } = by ?? {};
        if (dx === 0 && dy === 0) throwBadRequest('Move by at least one pixel (dx, dy).');
        return [start, { x: start.x + dx, y: start.y + dy }];
      }
      const [start, end] = dragPoints(points);
      return [input.toScreen({ ...asking, coords, ...start }), input.toScreen({ ...asking, coords, ...end })];
    };
    const [start, end] = ends();
    status('dragging');
    const target = await approveScreenStep(context, { action: 'drag', at: end, from: start });
    const reached = await input.drag({ ...asking, from: start, to: end, durationMs, button, motion, target });
    const text = `Dragged from screen ${reached.from.x},${reached.from.y} to ${reached.x},${reached.y}. Verify the result.`;
    return withLine(textResult(text), reached.shared);
  },
});

/** Before the person is asked, too. */
function dragPoints({ x1, y1, x2, y2 }: Partial<Record<'x1' | 'y1' | 'x2' | 'y2', number>>): [Point, Point] {
  if (x1 === undefined || y1 === undefined || x2 === undefined || y2 === undefined)
    throwBadRequest('Give from with to or by, or the coordinates x1, y1, x2, y2.');
  return [
    { x: x1, y: y1 },
    { x: x2, y: y2 },
  ];
}
