import { eachField } from '../../../common/columns.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import type { ScreenPicture } from '../../../common/records/computer-state.ts';

/** From another PC. */
export function readPicture(answer: unknown, now: number): ScreenPicture {
  const { dataUrl, width, height, at } = asObject(answer);
  const isPicture = /^data:image\/(png|jpeg);base64,[A-Za-z\d+/]+=*$/.test(asText(dataUrl));
  if (!isPicture) throwUnavailable('The linked PC returned no screen image.');
  return eachField<ScreenPicture>({
    dataUrl: asText(dataUrl),
    width: asNumber(width) ?? 0,
    height: asNumber(height) ?? 0,
    at: asNumber(at) ?? now,
    // The person sees all windows.
    closed: undefined,
  });
}
