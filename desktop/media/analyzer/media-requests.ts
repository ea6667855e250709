import { throwBadRequest } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import { asObject, isGiven, type JsonObject } from '../../../common/json.ts';
import { baseType } from '../../../common/media/mime-type.ts';
import { analyzerLimits } from './media-limits.ts';

export interface Rectangle {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface KeyframesRequest {
  fileId: string;
  frames: number;
  mime?: string;
  edge?: number;
}

export interface AudioRequest {
  fileId: string;
  startMs: number;
  maxMs: number;
  mime?: string;
}

export interface ImageRequest {
  fileId: string;
  maxPx: number;
  mime?: string;
  region?: Rectangle;
  cover?: Rectangle[];
  maxBytes?: number;
}

const inside = 1.000001;
const coverText =
  'Each cover rectangle must be fractions 0..1 of the image, inside it: x and y its top left corner, w and h its size.';
const regionText =
  'The region must be fractions 0..1 of the image: x and y its top left corner, w and h its size, inside the image.';

export function readKeyframesRequest({ fileId, frames, mime, edge }: JsonObject): KeyframesRequest {
  const { maxFrames, defaultFrames, minEdge, maxEdge } = analyzerLimits.keyframes;
  return {
    fileId: readFileId(fileId),
    frames: wholeNumber(frames, [1, maxFrames], `Ask for 1 to ${maxFrames} frames.`) ?? defaultFrames,
    mime: typeOf(mime, ['video']),
    edge: wholeNumber(edge, [minEdge, maxEdge], `Ask for a frame edge of ${minEdge} to ${maxEdge} px.`),
  };
}

export function readAudioRequest({ fileId, startMs, maxMs, mime }: JsonObject): AudioRequest {
  const { maxSpanMs, maxDurationMs } = analyzerLimits.audio;
  const id = readFileId(fileId);
  const start = finite(startMs, [0, maxDurationMs], 'startMs must be milliseconds from 0.') ?? 0;
  const span = finite(maxMs, [1, Number.MAX_VALUE], 'maxMs must be at least 1 millisecond.') ?? maxSpanMs;
  return { fileId: id, startMs: start, maxMs: Math.min(span, maxSpanMs), mime: typeOf(mime, ['audio', 'video']) };
}

export function readImageRequest({ fileId, maxPx, mime, cover, maxBytes, region }: JsonObject): ImageRequest {
  const limits = analyzerLimits.image;
  const [px, bytes] = [
    [limits.minPx, limits.maxPx],
    [limits.minBytes, limits.maxBytes],
  ] as const;
  return {
    fileId: readFileId(fileId),
    maxPx: wholeNumber(maxPx, px, `maxPx must be a whole number from ${px.join(' to ')}.`) ?? limits.maxPx,
    mime: typeOf(mime, ['image']),
    cover: readCover(cover),
    maxBytes: wholeNumber(maxBytes, bytes, `maxBytes must be a whole number from ${bytes.join(' to ')}.`),
    region: isGiven(region) ? readRectangle(region, regionText) : undefined,
  };
}

export function readFileId(value: unknown, refusal = 'Invalid file id.'): string {
  return isFileId(value) ? value : throwBadRequest(refusal);
}

/** The base type when it is one of these kinds. */
export function typeOf(value: unknown, kinds: string[]): string | undefined {
  const type = typeof value === 'string' ? baseType(value) : '';
  return /^[a-z]+\/[a-z\d][a-z\d.+-]{0,99}$/.test(type) && kinds.includes(type.split('/')[0] ?? '') ? type : undefined;
}

function readCover(value: unknown): Rectangle[] | undefined {
  const { maxCovers } = analyzerLimits.image;
  if (!isGiven(value)) return undefined;
  if (!Array.isArray(value) || value.length > maxCovers) {
    throwBadRequest(`cover must be a list of at most ${maxCovers} rectangles.`);
  }
  return value.length > 0 ? value.map((one) => readRectangle(one, coverText)) : undefined;
}

function readRectangle(value: unknown, refusal: string): Rectangle {
  const { x, y, w, h } = asObject(value);
  const part = (start: unknown, length: unknown) => {
    if (typeof start !== 'number' || typeof length !== 'number') throwBadRequest(refusal);
    // Written so that no comparison lets NaN pass.
    if (!(start >= 0 && start < 1 && length > 0 && start + length <= inside)) throwBadRequest(refusal);
    return Math.min(length, 1 - start);
  };
  return { x: x as number, y: y as number, w: part(x, w), h: part(y, h) };
}

function wholeNumber(value: unknown, range: readonly [number, number], refusal: string): number | undefined {
  if (isGiven(value) && !Number.isInteger(value)) throwBadRequest(refusal);
  return finite(value, range, refusal);
}

function finite(value: unknown, [least, most]: readonly [number, number], refusal: string): number | undefined {
  if (!isGiven(value)) return undefined;
  if (typeof value !== 'number' || !(value >= least && value <= most)) throwBadRequest(refusal);
  return Math.floor(value);
}
