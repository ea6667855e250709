import { retold, type ToldText } from '../../../common/browser/told-text.ts';
import { errorText } from '../../../common/errors.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import { type DrawnPicture, drawPicture } from '../page/draw-picture.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { SideError } from '../session/side-error.ts';
import { noteRead } from './as-read.ts';
import { requireAnswering } from './dialog-error.ts';
import { secretBoxes } from './secret-boxes.ts';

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
