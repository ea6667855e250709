import { clamp } from '../../../common/clamp.ts';
import type { Box, PictureOf, SeenWindow } from '../../../common/desktop/hands.ts';
import type { HostAdapter, HostPicture } from '../../../common/desktop/host-adapter.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import { secretFieldPattern } from '../../../common/secrets/secret-field-labels.ts';
import { pngSize } from '../../../machine/png/png-codec.ts';
import type { HelperClient } from '../helper/helper-client.ts';
import { fitPng } from './fit-png.ts';

/** The point (x, y) of the image is the screen's (origin.x + x × scale, origin.y + y × scale). */
export interface Screenshot {
  data: Buffer;
  mime: 'image/jpeg' | 'image/png';
  width: number;
  height: number;
  origin: { x: number; y: number };
  scale: number;
  source: 'helper' | 'host';
  at: number;
  /** The window lies behind another or off the screen: a click would hit something else. */
  covered?: true;
  /** Another window lies over a part of it, which is black where that is another program's. */
  overlaid?: true;
  /** What was on the screen meanwhile, where the helper tells. */
  seen?: SeenWindow[];
  /** The helper has made black what it was asked to. */
  isCovered?: true;
  /** Something is black, since a stored value stands there. */
  hidden?: boolean;
  /** The programs whose windows are black, since the agent may not see them. */
  closed?: string[];
  ocr?: { text: string; rect: Box }[];
  /** Where this PC has several screens. */
  screens?: HostPicture['screens'];
  shown?: number | 'all';
}

interface HelperShot {
  display?: number | 'all';
  window?: number;
  region?: PictureOf['region'];
  maxEdge: number;
  quality?: number;
  ocr?: boolean;
  /** With what was on the screen meanwhile. */
  seen?: boolean;
  /** Places of the screen that become black. */
  cover?: Box[];
  /** The programs whose windows alone show, where the helper can do that. */
  open?: string[];
  signal?: AbortSignal;
}

/** On Windows and Linux. The helper covers fields that hold secrets. */
export async function helperScreenshot(helper: HelperClient, options: HelperShot, now: number): Promise<Screenshot> {
  const { display, window, region, maxEdge, quality = 70, ocr, seen: wantsSeen, cover, open, signal } = options;
  const what: PictureOf = { screen: display, hwnd: window, region };
  const picture = await helper.call(
    'screenshot',
    {
      ...what,
      maxEdge,
      quality: clamp(Math.round(quality), 30, 95),
      format: 'jpeg',
      secretLabel: secretFieldPattern.source,
      seen: wantsSeen,
      cover,
      open,
    },
    { signal },
  );
  const { data, mime, width, height, x, y, srcWidth, covered, overlaid, seen, isCovered } = picture;
  const lines = ocr ? (await helper.call('ocr', what, { signal })).lines : undefined;
  return {
    data: Buffer.from(data, 'base64'),
    mime,
    width,
    height,
    origin: { x, y },
    scale: srcWidth && width ? srcWidth / width : 1,
    source: 'helper',
    at: now,
    ...(covered && { covered }),
    ...(overlaid && { overlaid }),
    ...(seen && { seen }),
    ...(isCovered && { isCovered }),
    ...(lines && { ocr: lines }),
  };
}

/** By the desktop process. */
export async function hostScreenshot(
  host: Pick<HostAdapter, 'capture'>,
  display: number | 'all' | undefined,
  maxEdge: number,
  now: number,
  format: 'png' | 'jpeg' = 'png',
): Promise<Screenshot> {
  const shown = display ?? 0;
  if (!host.capture) throwUnavailable('This PC has no screen to capture (headless runtime).');
  const wanted = { target: { display: shown }, format, ...(shown === 'all' && { maxEdge }) };
  const { area, screens = [], ...picture } = await host.capture(wanted);
  const bytes = Buffer.from(picture.data);
  const fitted = pngSize(bytes) && (await fitPng(bytes, maxEdge));
  const { data, width, height } = fitted ?? { ...picture, data: bytes };
  return {
    data,
    mime: fitted ? 'image/png' : 'image/jpeg',
    width,
    height,
    origin: { x: area?.x ?? 0, y: area?.y ?? 0 },
    scale: area && width ? area.width / width : (fitted?.scale ?? 1),
    source: 'host',
    at: now,
    ...(screens.length > 1 && { screens, shown }),
  };
}
