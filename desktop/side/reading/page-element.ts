import type { DevtoolsSession } from '../session/devtools-session.ts';
import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';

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

/** The element that a ref of the last outlines names. */
export async function elementOf(tab: SideTab, ref: string, objectGroup: string): Promise<PageElement> {
  const [, name = '', number] = /^(f\d+)?s(\d+)$/.exec(ref) ?? [];
  const session = tab.cdp.all().find((one) => one.name === name);
  const known = tab.refs.get(ref);
  try {
    // In another document, another element has the same number.
    if (session && known) {
      const { frame = session.mainFrame } = known;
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
function livingElement(node: Node | null): Element | null {
  if (!node?.isConnected) return null;
  return node instanceof Element ? node : node.parentElement;
}
