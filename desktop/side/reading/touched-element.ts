import type { AgreedFacts, FrameWords, PageFacts, WebFacts } from '../../../common/browser/element-facts.ts';
import { readFrames } from '../../../common/browser/read-frames.ts';
import { editorIn } from '../../../common/in-page/editor-frame.ts';
import { focusedElement } from '../../../common/in-page/focused-element.ts';
import { frameReading, frameWords, isSeenFrame } from '../../../common/in-page/frame-words.ts';
import { guardPress, type PressGuard } from '../../../common/in-page/guard-press.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import {
  frameUnder,
  guardTouched,
  isEditorFrame,
  pageParts,
  readTouched,
  type Touch,
} from '../../../common/in-page/touched-element.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { SidePage } from '../page/side-page.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import type { PageElement } from './page-element.ts';

const script = pageScript(frameWords, frameReading);

/**
 * What a step acts on: a field, or the point of the window that it presses. With neither, that is whatever has the
 * keyboard.
 */
export type StepAim = { element: PageElement } | { point: Point } | Record<string, never>;

export interface AgreedPress {
  /** The page says something else already. */
  refused: boolean;
  /** Lets everything through again, and says whether a press was refused. */
  end(): Promise<boolean>;
}

type FramePage = Pick<PageElement, 'session' | 'frame'>;

/** In the innermost frame; a point is one of that frame's window. */
export interface Touched extends FramePage {
  objectId: string;
  touch: Touch;
}

let groups = 0;

/** What the step would touch, for whoever decides about it. */
export async function describeElement(cdp: DevtoolsSession, aim: StepAim): Promise<WebFacts | null> {
  const group = newGroup();
  try {
    const found = await touchedBy(cdp, aim, group);
    const facts = await found?.session.callOn(found.objectId, readTouched, found.touch, pageParts);
    if (!found || !facts) return null;
    const isPassword = await found.session.callOn(found.objectId, tookPassword);
    const frames = await wordsInFrames(cdp, facts.address, group);
    return { ...facts, ...(isPassword && { takesPassword: true }), frames };
  } finally {
    release(cdp, group);
  }
}

/** The page that the step would touch now; nothing when there is nothing to press, or when that page is just going. */
export async function touchedPage(cdp: DevtoolsSession, aim: StepAim): Promise<PageFacts | undefined> {
  const group = newGroup();
  try {
    const found = await touchedBy(cdp, aim, group);
    return await found?.session.callOn(found.objectId, pageFacts);
  } catch {
    return undefined;
  } finally {
    release(cdp, group);
  }
}

/** From now on a press passes only while the page says what was agreed to; nothing when there is nothing to press. */
export async function guardElement(
  cdp: DevtoolsSession,
  aim: StepAim,
  agreed: AgreedFacts,
): Promise<AgreedPress | undefined> {
  const group = newGroup();
  const found = await touchedBy(cdp, aim, group);
  if (!found) return undefined;
  const { session, objectId, touch } = found;
  const guard = await session.objectOf(objectId, guardTouched, touch, agreed, readTouched, guardPress, pageParts);
  if (!guard) return undefined;
  return {
    refused: await session.callOn(guard, (one) => (one as unknown as PressGuard).refused),
    end: () =>
      session
        .callOn(guard, (one) => (one as unknown as PressGuard).end())
        // The step may have left the page, and the guard with it.
        .catch(() => false)
        .finally(() => release(cdp, group)),
  };
}

export async function touchedBy(cdp: DevtoolsSession, aim: StepAim, group: string): Promise<Touched | undefined> {
  if ('element' in aim && aim.element) return { ...aim.element, touch: {} };
  const page = { session: cdp, frame: cdp.mainFrame };
  return 'point' in aim && aim.point ? pressedIn(cdp, page, aim.point, group) : focusedIn(cdp, page, group);
}

/** A click on a frame presses what lies there in it, which may be the button of another site. */
async function pressedIn(cdp: DevtoolsSession, page: FramePage, at: Point, group: string): Promise<Touched> {
  const { session } = page;
  const objectId = await objectIn(page, group, pageScript(elementAt, at));
  const touch: Touch = { click: { at, inView: true } };
  const under = await session.objectOf(objectId, frameUnder, touch, pageParts);
  const frame = under && (await session.objectOf(under, (found) => (found as unknown as Under).frame));
  const inner = frame && (await pageIn(cdp, session, frame));
  if (!inner) return { ...page, objectId, touch };
  return pressedIn(cdp, inner, await session.callOn(under, (found) => (found as unknown as Under).at), group);
}

type Under = ReturnType<typeof frameUnder>;

async function focusedIn(cdp: DevtoolsSession, page: FramePage, group: string): Promise<Touched | undefined> {
  const { session } = page;
  const focused = await objectIn(page, group, pageScript(focusedElement));
  if (!focused) return undefined;
  const isEditor = await session.callOn(focused, isEditorFrame, editorIn);
  const inner = isEditor ? undefined : await pageIn(cdp, session, focused);
  return inner ? focusedIn(cdp, inner, group) : { ...page, objectId: focused, touch: {} };
}

/** The document in a frame element, whoever draws it. */
async function pageIn(cdp: DevtoolsSession, outer: DevtoolsSession, objectId: string): Promise<FramePage | undefined> {
  const { node } = await outer.raw('DOM.describeNode', { objectId });
  const frame = asText(asObject(node).frameId);
  const session = frame ? cdp.sessionOf(frame) : undefined;
  return session && { session, frame };
}

async function objectIn({ session, frame }: FramePage, objectGroup: string, expression: string): Promise<string> {
  const contextId = await session.world(frame);
  const { result } = await session.raw('Runtime.evaluate', { expression, contextId, objectGroup });
  return asText(asObject(result).objectId);
}

/** Runs in the page. */
function tookPassword(element: Element | null): boolean {
  return element !== null && (globalThis as unknown as { __otSide: SidePage }).__otSide.tookPassword(element);
}

/** Runs in the page. */
function pageFacts(): PageFacts {
  return { address: location.href, loadedAt: performance.timeOrigin };
}

/** Runs in the page. */
function elementAt({ x, y }: Point): Element {
  return document.elementFromPoint(x, y) ?? document.documentElement;
}

function newGroup(): string {
  return `ot-side-touch-${++groups}`;
}

function release(cdp: DevtoolsSession, objectGroup: string): void {
  for (const session of cdp.all()) void session.raw('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {});
}

/** Of all pages in the tab but the one with this address. */
function wordsInFrames(cdp: DevtoolsSession, address: string, objectGroup: string): Promise<FrameWords[]> {
  const parents = new Map(
    cdp
      .all()
      .flatMap(({ worlds }) => [
        ...[...worlds.moved].filter(([frame]) => !cdp.sessionOf(frame)),
        ...worlds.frames.map((frame): [string, string] => [frame, worlds.parentOf(frame)]),
      ]),
  );
  const isSeen = async (frameId: string): Promise<boolean> => {
    const parent = parents.get(frameId);
    if (!parent) return true;
    const outer = cdp.sessionOf(parent);
    if (!outer) return false;
    const { backendNodeId } = await outer.send('DOM.getFrameOwner', { frameId });
    const owner = await outer.element({ backendNodeId: asNumber(backendNodeId) }, objectGroup, parent);
    return (await outer.callOn(owner, isSeenFrame)) && isSeen(parent);
  };
  const frames = [...parents.keys()].map((frame) => {
    const session = cdp.sessionOf(frame);
    const words = async () => {
      const { text, takesCard } = asObject(await session?.inWorld(script, { frame }));
      return typeof text === 'string' ? { text, takesCard: takesCard === true } : null;
    };
    return { address: session?.worlds.urlOf(frame) ?? '', words, isSeen: () => isSeen(frame) };
  });
  return readFrames(frames.filter((frame) => frame.address !== address));
}
