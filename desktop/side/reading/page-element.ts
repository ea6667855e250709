import type { NamedBy } from '../../../common/browser/element-target.ts';
import { asObject } from '../../../common/json.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import type { SidePage } from '../page/side-page.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { SideError } from '../session/side-error.ts';

const frameGone = 'The frame of this element is not on the page any more – take a new snapshot.';

/** An element of the page, for as long as its object group is kept. */
export interface PageElement {
  ref: string;
  /** Of the tab, or of the other site's frame in which it is. */
  session: DevtoolsSession;
  frame: string;
  objectId: string;
  /** What the ref names, which may be a text in the element. */
  backendNodeId: number;
}

/**
 * The element that a ref of the last outlines names, if it is still what the agent read. There is no other way to one.
 * `presses`: the step is about to be taken on it.
 */
export async function elementOf(
  open: OpenTab,
  ref: string,
  objectGroup: string,
  named: NamedBy = 'ref',
  presses = false,
): Promise<PageElement> {
  const element = await elementNow(open, ref, objectGroup);
  const { session, objectId } = element;
  if (await session.callOn(objectId, usesThing, { reader: open.worker, named, presses })) return element;
  throw outdated(`at ${ref}`);
}

export function outdated(place: string): SideError {
  const text = `What is now ${place} is not what I read there: the page changed meanwhile. Nothing was done to it. I go by the page as it is now.`;
  return new SideError(text, { isOutdated: true });
}

/** Whatever has become of it, for a look at it. */
export async function elementNow(open: OpenTab, ref: string, objectGroup: string): Promise<PageElement> {
  const { tab } = open;
  const [, name = '', number] = /^(f\d+)?s(\d+)$/.exec(ref) ?? [];
  const session = tab.cdp.all().find((one) => one.name === name);
  const known = tab.refs.get(ref);
  try {
    // In another document, another element has the same number.
    if (session && known) {
      const { frame = session.mainFrame } = known;
      open.requireFrame(session, frame);
      const backendNodeId = Number(number);
      const node = await session.element({ backendNodeId }, objectGroup, frame);
      const objectId = await session.objectOf(node, livingElement);
      if (objectId) return { ref, session, frame, objectId, backendNodeId };
    }
  } catch (error) {
    if (error instanceof SideError) throw error;
  }
  throw new SideError(`The element ${ref} is not on the page any more – take a new snapshot.`);
}

/** Runs in the page. */
function usesThing(element: Element | null, step: { reader: string; named: NamedBy; presses: boolean }): boolean {
  const page = (globalThis as unknown as { __otSide: SidePage }).__otSide;
  const isSame = element === null || page.uses(step.reader, element, step.named);
  if (element && isSame && step.presses) page.presses(step.reader, element);
  return isSame;
}

/** Runs in the page. */
function livingElement(node: Node | null): Element | null {
  if (!node?.isConnected) return null;
  return node instanceof Element ? node : node.parentElement;
}

/** Frames of other sites count from their own corner: gives where their points lie on the page. */
export async function pointsToPage(cdp: DevtoolsSession, session: DevtoolsSession): Promise<(point: Point) => Point> {
  if (session === cdp) return (point) => point;
  const frameId = session.mainFrame;
  const outer = cdp.sessionOf(session.worlds.parentOf(frameId));
  const owner = await outer?.send('DOM.getFrameOwner', { frameId });
  const { model } = (await outer?.send('DOM.getBoxModel', { backendNodeId: owner?.backendNodeId })) ?? {};
  const { content, border, width, height } = asObject(model) as unknown as FrameBox;
  const [[from], [corner, right, , below]] = [cornersOf(content), cornersOf(border)];
  if (!outer || !from || !corner || !right || !below) throw new SideError(frameGone);
  // The frame may be shown smaller than it takes itself for, or turned.
  const across = { x: (right.x - corner.x) / width, y: (right.y - corner.y) / width };
  const down = { x: (below.x - corner.x) / height, y: (below.y - corner.y) / height };
  const further = await pointsToPage(cdp, outer);
  return ({ x, y }) => further({ x: from.x + x * across.x + y * down.x, y: from.y + x * across.y + y * down.y });
}

interface FrameBox {
  content: number[];
  border: number[];
  width: number;
  height: number;
}

/** Of a box that may be turned: from its first corner, clockwise. */
export function cornersOf(quad: number[]): Point[] {
  return [0, 2, 4, 6].map((at) => ({ x: quad[at] ?? 0, y: quad[at + 1] ?? 0 }));
}
