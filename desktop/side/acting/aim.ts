import type { SideStep } from '../../../common/browser/side-request.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { PageElement } from '../reading/page-element.ts';
import { touchedBy } from '../reading/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import { measure, type PressPlace, placeOfElement, scrollToMiddle } from './element-place.ts';
import type { Hand } from './hand.ts';
import { movePointer, restBefore } from './move-pointer.ts';
import type { PointerAction } from './step-context.ts';

const defaultSize = 24;
const mostTries = 3;
const settlingMs = 100;
const enablingMs = 8000;

type Target = Pick<SideStep, 'ref' | 'x' | 'y'>;

/** Takes the pointer to what the step names, and gives the point. */
export async function aimAt(hand: Hand, { ref, x, y }: Target, action: PointerAction): Promise<Point> {
  const offset = x === undefined || y === undefined ? undefined : { x, y };
  if (ref === undefined) {
    const place = { point: await pagePoint(hand, offset ?? { x: 0, y: 0 }, 'point'), size: defaultSize };
    await movePointer(hand, place, action);
    return place.point;
  }
  const element = await hand.until(hand.element(ref));
  const place = await seenPlace(hand, element, offset);
  await movePointer(hand, place, action, ref);
  return place.point;
}

/** The same for a press, which must hit that very element and follows at once: a page has no time to put another there. */
export async function aimPress(hand: Hand, target: Target, action: PointerAction): Promise<Point> {
  const { ref, x, y } = target;
  if (ref === undefined) {
    const point = await aimAt(hand, target, action);
    await hand.picturedPoint(point);
    await restBefore(hand, point);
    return point;
  }
  const offset = x === undefined || y === undefined ? undefined : { x, y };
  const element = await hand.until(hand.element(ref));
  await waitUntilEnabled(hand, element);
  let place = await seenPlace(hand, element, offset);
  for (let tries = 1; ; tries++) {
    await movePointer(hand, place, action, ref);
    await restBefore(hand, place.point);
    const cover = await hand.until(coverThere(hand, element, place.point));
    if (cover === undefined) return place.point;
    if (tries === mostTries) throw new SideError(`The element ${ref} lies under ${cover} – nothing was pressed.`);
    // It may still be moving, or lie under a bar at the edge.
    await hand.rest(settlingMs);
    await hand.until(element.session.callOn(element.objectId, scrollToMiddle));
    place = (await hand.until(measure(hand, element, offset))) ?? notVisible(ref);
  }
}

/** Many a button can be pressed only once the page has what it needs. */
async function waitUntilEnabled(hand: Hand, { ref, session, objectId }: PageElement): Promise<void> {
  const latest = performance.now() + enablingMs;
  const isDisabled = (element: Element | null) => element?.closest(':disabled') != null;
  while (await hand.until(session.callOn(objectId, isDisabled))) {
    if (performance.now() > latest) throw new SideError(`The element ${ref} is disabled – nothing was pressed.`);
    await hand.rest(settlingMs);
  }
}

export async function seenPlace(hand: Hand, element: PageElement, offset?: Point): Promise<PressPlace> {
  return (await hand.until(placeOfElement(hand, element, offset))) ?? notVisible(element.ref);
}

export function notVisible(ref: string): never {
  throw new SideError(`The element ${ref} is not visible on the page (it has no size there).`);
}

/** `what` the message calls it. */
export async function pagePoint(hand: Hand, point: Point, what: string): Promise<Point> {
  const { width, height } = await hand.until(hand.view);
  if (point.x <= width && point.y <= height) return point;
  const [x, y, wide, high] = [point.x, point.y, width, height].map(Math.round);
  throw new SideError(`The ${what} ${x},${y} is outside the visible page (${wide}×${high}).`);
}

async function coverThere(hand: Hand, element: PageElement, point: Point): Promise<string | undefined> {
  const { session, frame, objectId } = element;
  const isInner = session !== hand.tab.cdp || frame !== session.mainFrame;
  if (!isInner) return session.callOn(objectId, coverOf, point, elementName);
  // What lies over the frame covers it too.
  const touched = await touchedBy(hand.tab.cdp, { point }, hand.context.group);
  const at = touched?.touch.click?.at;
  if (!at || touched.session !== session || touched.frame !== frame) return 'something else';
  return session.callOn(objectId, coverOf, at, elementName);
}

/** What a press at this point would hit in place of the element; nothing when it reaches it. Runs in the page. */
function coverOf(element: Element | null, { x, y }: Point, nameOf: typeof elementName): string | undefined {
  const parentOf = (node: Element) => {
    const root = node.getRootNode();
    return node.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
  };
  let hit = document.elementFromPoint(x, y);
  for (let inner = hit; inner; ) {
    hit = inner;
    const deeper: Element | null = inner.shadowRoot?.elementFromPoint(x, y) ?? null;
    inner = deeper === inner ? null : deeper;
  }
  if (!element || !hit) return 'the edge of the page';
  // A press on the picture in a button presses the button.
  const pressed =
    element.closest('a[href], button, summary, label, [role=button], [role=link], [role=menuitem]') ?? element;
  for (let at: Element | null = hit; at; at = parentOf(at)) {
    if (at === pressed || (at instanceof HTMLLabelElement && at.control === element)) return undefined;
  }
  // What lets the pointer through, or is drawn by the element around it, is pressed there.
  if (hit.contains(element) && (element.matches('option') || getComputedStyle(element).pointerEvents === 'none')) {
    return undefined;
  }
  const around = hit.closest('dialog, [role=dialog], [role=alertdialog], [aria-label], button, a') ?? hit;
  const words = nameOf(around).replace(/\s+/g, ' ').trim().slice(0, 60);
  return words ? JSON.stringify(words) : `<${around.tagName.toLowerCase()}>`;
}
