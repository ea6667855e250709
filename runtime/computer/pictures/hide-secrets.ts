import type { Box } from '../../../common/desktop/hands.ts';
import { OstrelError } from '../../../common/errors.ts';
import { coverPicture } from '../../media/vision/cover-picture.ts';
import type { HelperClient } from '../helper/helper-client.ts';
import type { Screenshot } from './screenshot.ts';
import { type Reading, readWindows, secretPlaces } from './secret-places.ts';

const coveredText =
  'A stored value may be readable there, and this picture cannot be covered in part, so no picture was taken. computer.ui_tree shows the value as its handle; or I minimize that window first.';

/** For an agent: whatever stands there that it may not read is black. `window`: the picture shows this one alone. */
export async function hideSecrets(
  shot: Screenshot,
  helper: HelperClient,
  { window, signal, ...reading }: Reading & { window?: number; signal?: AbortSignal },
): Promise<Screenshot> {
  const seen = shot.seen ?? (await readWindows(helper, signal).catch(() => undefined));
  // Nobody knows what a screen without a list of windows shows.
  if (!seen && reading.receivers.size > 0) throw new OstrelError('forbidden', coveredText);
  const shown = (seen ?? []).filter(({ hwnd }) => window === undefined || window === hwnd);
  const hidden = shown.flatMap((one) => secretPlaces(one, reading)).filter((place) => isIn(shot, place));
  if (hidden.length === 0) return shot;
  const data = await coverPicture(shot, hidden);
  if (!data) throw new OstrelError('forbidden', coveredText);
  return { ...shot, data, hidden: hidden.length };
}

function isIn({ origin, width, height, scale }: Screenshot, [x, y, wide, high]: Box): boolean {
  const isBeside = x + wide <= origin.x || x >= origin.x + width * scale;
  return !isBeside && y + high > origin.y && y < origin.y + height * scale;
}
