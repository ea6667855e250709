import { asNumber } from '../../../common/json.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';

/** An element of the page, for as long as its object group is kept. */
export interface PageElement {
  /** Of the tab, or of the other site's frame in which it is. */
  session: DevtoolsSession;
  objectId: string;
  backendNodeId: number;
}

/** The element that a ref of the last outlines names. */
export async function elementOf(tab: SideTab, ref: string, objectGroup: string): Promise<PageElement> {
  const gone = `The element ${ref} is not on the page any more – take a new snapshot.`;
  const [, name = '', number] = /^(f\d+)?s(\d+)$/.exec(ref) ?? [];
  const session = tab.cdp.all().find((one) => one.name === name);
  const known = tab.refs.get(ref);
  // In another document, another element has the same number.
  if (!session || !known) throw new SideError(gone);
  const backendNodeId = Number(number);
  try {
    const objectId = await session.element({ backendNodeId }, objectGroup, known.frame);
    if (await session.callOn(objectId, (element) => element?.isConnected)) return { session, objectId, backendNodeId };
  } catch (error) {
    if (error instanceof SideError) throw error;
  }
  throw new SideError(gone);
}

/** Where the points of an element's session begin in the tab's window. */
export async function frameOffset(cdp: DevtoolsSession, session: DevtoolsSession): Promise<Point> {
  const outer = session === cdp ? undefined : cdp.sessionOf(session.worlds.parentOf(session.mainFrame));
  if (!outer) return { x: 0, y: 0 };
  const { backendNodeId } = await outer.send('DOM.getFrameOwner', { frameId: session.mainFrame });
  const { model } = await outer.send('DOM.getBoxModel', { backendNodeId: asNumber(backendNodeId) });
  const [x = 0, y = 0] = (model as { content: number[] }).content;
  const start = await frameOffset(cdp, outer);
  return { x: start.x + x, y: start.y + y };
}
