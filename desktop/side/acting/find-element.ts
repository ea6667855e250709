import { asObject, asText } from '../../../common/json.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { SideError } from '../session/side-error.ts';
import type { StepContext } from './step-context.ts';

/** An element as a step holds it. */
export interface FoundElement {
  ref: string;
  session: DevtoolsSession;
  frame: string;
  objectId: string;
  /** Of the node that the ref names, which may be a text in the element. */
  backendNodeId: number;
}

/** The element of a ref from the tab's outline. */
export async function findElement(
  { tab, group }: Pick<StepContext, 'tab' | 'group'>,
  ref: string,
): Promise<FoundElement> {
  const [, name = '', id] = /^(f\d+)?s(\d+)$/.exec(ref) ?? [];
  const session = tab.cdp.all().find((one) => one.name === name);
  const backendNodeId = Number(id);
  const inFrame = async (frame: string): Promise<FoundElement | undefined> => {
    const executionContextId = await session?.world(frame);
    const node = { backendNodeId, executionContextId, objectGroup: group };
    const resolved = await session?.send('DOM.resolveNode', node).catch(passSideError);
    const nodeId = asText(asObject(resolved?.object).objectId);
    const objectId = nodeId && (await session?.objectOf(nodeId, livingElement).catch(passSideError));
    return session && objectId ? { ref, session, frame, objectId, backendNodeId } : undefined;
  };
  const main = session && (await inFrame(session.mainFrame));
  if (main) return main;
  const others = session?.worlds.frames.filter((frame) => frame !== session.mainFrame) ?? [];
  const found = (await Promise.all(others.map(inFrame))).find(Boolean);
  if (found) return found;
  throw new SideError(`The element ${ref} is not on the page any more – take a new snapshot.`);
}

/** Runs in the page. Nothing for one that is gone, or of another frame's document. */
function livingElement(node: Node | null): Element | null {
  if (!node?.isConnected || node.ownerDocument !== document) return null;
  return node instanceof Element ? node : node.parentElement;
}

/** The tab's own errors say more than that the element is gone. */
function passSideError(error: unknown): undefined {
  if (error instanceof SideError) throw error;
}
