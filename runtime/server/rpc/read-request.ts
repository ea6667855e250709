import { isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';

const maxFrameChars = 64 * mebibyte;

/** Nothing for a frame that nobody could answer, as it has no number. */
export function readRequest(frame: unknown): (JsonObject & { id: number }) | undefined {
  const request = parseFrame(frame);
  if (!isPlainObject(request)) return undefined;
  const { id } = request;
  return typeof id === 'number' && Number.isFinite(id) ? { ...request, id } : undefined;
}

function parseFrame(frame: unknown): unknown {
  if (frame instanceof Uint8Array || frame instanceof ArrayBuffer) {
    return frame.byteLength > maxFrameChars ? undefined : tryParseJson(new TextDecoder().decode(frame));
  }
  if (typeof frame !== 'string') return frame;
  return frame.length > maxFrameChars ? undefined : tryParseJson(frame);
}
