import type { Box } from '../../../common/desktop/hands.ts';
import { doOverlap, partsBeside, placesInSight } from '../../../common/desktop/in-sight.ts';
import { OstrelError } from '../../../common/errors.ts';
import { coverPicture } from '../../media/vision/cover-picture.ts';
import type { HelperClient } from '../helper/helper-client.ts';
import type { Screenshot } from './screenshot.ts';
import { type Reading, readWindows, secretPlaces } from './secret-places.ts';

const coveredText =
  'A stored value may be readable there, and this picture cannot be covered in part, so no picture was taken. computer.ui_tree shows the value as its handle; or I minimize that window first.';

/** What it shows may move from one picture to the next. */
const mostTries = 3;

interface Hiding extends Reading {
  /** The picture shows this one alone. */
  window?: number;
  signal?: AbortSignal;
}

/** For an agent: whatever stands there that it may not read is black. `take`: with these places of the screen in black. */
export async function hideSecrets(
  take: (cover?: Box[]) => Promise<Screenshot>,
  helper: HelperClient,
  hiding: Hiding,
): Promise<Screenshot> {
  let covered: Box[] = [];
  for (let tries = 0; tries < mostTries; tries++) {
    const shot = await take(covered.length > 0 ? covered : undefined);
    const hidden = await hiddenIn(shot, helper, hiding);
    const isBlack = shot.isCovered && hidden.every((place) => partsBeside(place, covered).length === 0);
    if (isBlack) return { ...shot, hidden: covered.length };
    if (hidden.length === 0) return shot;
    const data = await coverPicture(shot, hidden);
    if (data) return { ...shot, data, hidden: hidden.length };
    covered = [...covered, ...hidden];
  }
  throw new OstrelError('forbidden', coveredText);
}

async function hiddenIn(shot: Screenshot, helper: HelperClient, { window, signal, ...reading }: Hiding) {
  const seen = shot.seen ?? (await readWindows(helper, signal).catch(() => undefined));
  // Nobody knows what a screen without a list of windows shows.
  if (!seen && reading.receivers.size > 0) throw new OstrelError('forbidden', coveredText);
  const shown = (seen ?? []).filter(({ hwnd }) => window === undefined || window === hwnd);
  const { origin, width, height, scale } = shot;
  const area: Box = [origin.x, origin.y, width * scale, height * scale];
  return placesInSight(shown, (one) => secretPlaces(one, reading)).filter((place) => doOverlap(place, area));
}
