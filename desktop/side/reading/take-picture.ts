import { retold, type ToldText } from '../../../common/browser/told-text.ts';
import { errorText } from '../../../common/errors.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import { boxesOf } from '../page/boxes-of.ts';
import { type DrawnPicture, drawPicture } from '../page/draw-picture.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { SideError } from '../session/side-error.ts';
import { noteRead } from './as-read.ts';
import { requireAnswering } from './dialog-error.ts';
import { findUnseenFields } from './unseen-fields.ts';

const answerMs = 2000;
const mostKnown = 50;
const objectGroup = 'ot-side-cover';

interface Region {
  x: number;
  y: number;
  width: number;
  height: number;
}

interface PictureRequest {
  /** The texts of the page that hold a secret of the vault. */
  masked?: readonly string[];
  region?: Region;
  maxEdge?: number;
}

export interface PagePicture {
  image: DrawnPicture & { mime: 'image/jpeg' };
  /** How a point of the picture lies on the page, and what is covered. */
  text: ToldText;
}

const attempts = 4;
const captureMs = 5000;
const quality = 0.72;
const coverNote = ' Black areas cover password, card and code fields, and frames that hold one or cannot be checked.';

/** What the tab shows, without what stands in secret fields. */
export async function takePicture(
  open: OpenTab,
  { region, maxEdge = 1280, masked = [] }: PictureRequest = {},
): Promise<PagePicture> {
  const { cdp } = open.tab;
  requireAnswering(open);
  const { cssVisualViewport } = await cdp.send('Page.getLayoutMetrics');
  const view = asObject(cssVisualViewport);
  const [width, height] = [view.clientWidth, view.clientHeight].map((side) => Math.round(asNumber(side) ?? 0)) as [
    number,
    number,
  ];
  if (region && (region.x >= width || region.y >= height)) {
    throw new SideError(`The region starts outside the visible page (${width}×${height} CSS px).`);
  }
  const area = region
    ? { ...region, width: Math.min(region.width, width - region.x), height: Math.min(region.height, height - region.y) }
    : { x: 0, y: 0, width, height };

  await noteRead(open, 'picture');
  const { picture, boxes } = await captureSteadily(open, masked, asNumber(view.scale) ?? 1);
  const drawing = { area, boxes, maxEdge, quality };
  const drawn = await cdp.callInWorld(drawPicture, picture, drawing);
  const scale = Math.min(1, maxEdge / Math.max(area.width, area.height));
  const from = region ? ` (from ${region.x},${region.y})` : '';
  const measure =
    scale < 1
      ? `Scaled to ${Math.round(scale * 100)} %: a point in the image × ${(1 / scale).toFixed(3)} is the page's CSS px${from}.`
      : `1 image px = 1 CSS px of the page${from}.`;
  return { image: { ...drawn, mime: 'image/jpeg' }, text: retold(() => measure + (boxes.length > 0 ? coverNote : '')) };
}

/** The fields are measured before and after: one that moves meanwhile would show beside its black box. */
async function captureSteadily(
  open: OpenTab,
  masked: readonly string[],
  pinch: number,
): Promise<{ picture: string; boxes: number[][] }> {
  const { tab } = open;
  let reason = '';
  const measure = async () => {
    reason = 'its fields kept moving or changing';
    return secretBoxes(open, masked).catch((error: unknown) => {
      // A page that just moves on can be read a moment later.
      reason = `the page's fields could not be checked (${firstChars(errorText(error), 160)})`;
      return undefined;
    });
  };
  let before = await measure();
  for (let left = attempts; left > 0; left--) {
    if (before?.length !== 0 && Math.abs(pinch - 1) > 0.001) refuse('the page is pinch-zoomed');
    const { doc } = tab;
    const picture = before && (await capture(tab.cdp));
    const after = await measure();
    const isSteady = tab.doc === doc && JSON.stringify(before) === JSON.stringify(after);
    if (picture !== undefined && after && isSteady) return { picture, boxes: after };
    before = after;
  }
  return refuse(reason);
}

/** The whole view, since the browser would move the page under the person's eyes to show a part. */
async function capture(cdp: DevtoolsSession): Promise<string> {
  const options = { format: 'jpeg', quality: 95, fromSurface: true, optimizeForSpeed: true };
  const { data } = await cdp.send('Page.captureScreenshot', options, captureMs).catch(() => ({ data: '' }));
  if (asText(data)) return asText(data);
  throw new SideError(
    'This tab cannot be captured right now – it has not been shown yet; ask the person to open it once.',
  );
}

function refuse(reason: string): never {
  throw new SideError(`No picture was taken: ${reason}. Read the page with snapshot instead.`);
}

interface Frame {
  id: string;
  session: DevtoolsSession;
}

/**
 * Where a picture of the tab has to be black: left, top, right, bottom, in points of the page. A frame with a secret
 * field in it, or into which nobody can look, is black as a whole, and so is one that is closed to the agent. Nothing while any of it moves.
 */
async function secretBoxes(open: OpenTab, masked: readonly string[]): Promise<number[][] | undefined> {
  const { cdp, hidden } = open.tab;
  await cdp.ready();
  const sessions = cdp.all();
  const searched = new Set<DevtoolsSession>();
  const search = async (session: DevtoolsSession) => {
    await findUnseenFields(session);
    searched.add(session);
  };
  const others = sessions.filter((session) => session !== cdp);
  await Promise.all([search(cdp), ...others.map((session) => waitAtMost(answerMs, search(session)).catch(() => {}))]);
  const frames = sessions.flatMap((session) => session.worlds.frames.map((id) => ({ id, session })));
  const childrenOf = ({ id }: Frame) => frames.filter((one) => one.session.worlds.parentOf(one.id) === id);
  const placesIn = async ({ session, id }: Frame) => {
    if (!searched.has(session)) throw new Error('a frame hangs');
    const known = hidden.valuesAt(session.siteOf(id)).slice(-mostKnown);
    return session.ask('places', [known, masked], { frame: id, timeoutMs: answerMs });
  };
  const isClean = async (frame: Frame): Promise<boolean> => {
    if (open.closedFrame(frame.session, frame.id) !== undefined) return false;
    const inner = childrenOf(frame);
    const found = await placesIn(frame);
    if (found.boxes.length > 0 || found.frames.length > inner.length) return false;
    return (await Promise.all(inner.map(isClean))).every(Boolean);
  };

  const main = { id: cdp.mainFrame, session: cdp };
  const inner = childrenOf(main);
  const { boxes, frames: shown, isMoving } = await placesIn(main);
  const covered = await Promise.all(
    inner.map(async (frame) => ((await isClean(frame).catch(() => false)) ? [] : boxesOfFrame(cdp, frame.id))),
  );
  void cdp.raw('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {});
  // One that is in none of our lists may be any of them.
  const all = [...boxes, ...(shown.length > inner.length ? shown : covered).flat()];
  return isMoving && all.length > 0 ? undefined : all;
}

async function boxesOfFrame(cdp: DevtoolsSession, frameId: string): Promise<number[][]> {
  const { backendNodeId } = await cdp.send('DOM.getFrameOwner', { frameId });
  return cdp.callOn(await cdp.element({ backendNodeId: asNumber(backendNodeId) }, objectGroup), boxesOf);
}
