import type { Box } from '../../../common/desktop/hands.ts';
import { coverPlaces } from '../../../machine/png/cover-places.ts';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';

interface ScreenShot {
  data: Buffer;
  /** The point of the screen in its corner. */
  origin?: { x: number; y: number };
  /** Points of the screen in one of its own. */
  scale: number;
}

/** The picture with these places of the screen in black. Nothing for one that cannot be painted, such as a JPEG. */
export async function coverPicture(
  { data, origin, scale }: ScreenShot,
  places: readonly Box[],
): Promise<Buffer | undefined> {
  const picture = await decodePng(data);
  if (!picture) return undefined;
  coverPlaces(picture, places, { x: 0, y: 0, ...origin, scale });
  return encodePng(picture);
}
