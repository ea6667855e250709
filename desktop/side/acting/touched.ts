import { editorIn } from '../../../common/in-page/editor-frame.ts';
import { focusedElement } from '../../../common/in-page/focused-element.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { frameUnder, isEditorFrame, pageParts, type Touch } from '../../../common/in-page/touched-element.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import type { StepContext } from './step-context.ts';

/** What a press or a key reaches, in the innermost frame. */
export interface Touched {
  session: DevtoolsSession;
  frame: string;
  objectId: string;
  touch: Touch;
}

type Holder = Pick<StepContext, 'tab' | 'group'>;

/** `at` is the point in the frame's own window. */
export async function pointTouched({ tab, group }: Holder, point: Point): Promise<Touched & { at: Point }> {
  let [session, frame, at] = [tab.cdp, tab.cdp.mainFrame, point];
  for (;;) {
    const objectId = await objectIn(session, frame, group, pageScript(elementAt, at));
    const touch = { click: { at, inView: true as const } };
    const owner = await session.objectOf(objectId, frameOf, touch, frameUnder, pageParts);
    const inner = owner && (await frameIn(tab.cdp, session, owner));
    if (!inner) return { session, frame, objectId, touch, at };
    at = await session.callOn(objectId, pointIn, touch, frameUnder, pageParts);
    [session, frame] = inner;
  }
}

/** What has the keyboard. */
export async function keyTouched({ tab, group }: Holder): Promise<Touched | undefined> {
  let [session, frame] = [tab.cdp, tab.cdp.mainFrame];
  for (;;) {
    const objectId = await objectIn(session, frame, group, pageScript(focusedElement));
    if (!objectId) return undefined;
    const owner = await session.objectOf(objectId, innerFrame, isEditorFrame, editorIn);
    const inner = owner && (await frameIn(tab.cdp, session, owner));
    if (!inner) return { session, frame, objectId, touch: {} };
    [session, frame] = inner;
  }
}

async function objectIn(session: DevtoolsSession, frame: string, objectGroup: string, expression: string) {
  const contextId = await session.world(frame);
  const { result } = await session.send('Runtime.evaluate', { expression, contextId, objectGroup });
  return asText(asObject(result).objectId);
}

/** The document in a frame's element, and the session that it has. */
async function frameIn(top: DevtoolsSession, session: DevtoolsSession, objectId: string) {
  const { node } = await session.send('DOM.describeNode', { objectId });
  const frame = asText(asObject(node).frameId);
  const inner = top.sessionOf(frame);
  return inner && ([inner, frame] as const);
}

// These run in the page.

function elementAt({ x, y }: Point): Element {
  return document.elementFromPoint(x, y) ?? document.documentElement;
}

function frameOf(element: Element | null, touch: Touch, under: typeof frameUnder, page: typeof pageParts) {
  return under(element, touch, page).frame;
}

function pointIn(element: Element | null, touch: Touch, under: typeof frameUnder, page: typeof pageParts): Point {
  return under(element, touch, page).at;
}

function innerFrame(element: Element | null, isEditor: typeof isEditorFrame, editor: typeof editorIn) {
  return element?.matches('iframe, frame') && !isEditor(element, editor) ? element : null;
}
