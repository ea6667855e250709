// "media:<file id>#t=5,7.25&xywh=percent:10,20,30,40" points at a stored file, or at a span or an area inside it.
import { secondMs } from '../time/durations.ts';
import { mediaMs, type TimeSpan, timeRange, timeSpan } from './media-time.ts';

const decimal = String.raw`(\d+(?:\.\d+)?)`;
const timePart = new RegExp(`^t=${decimal},${decimal}$`);
const areaPart = new RegExp(`^xywh=percent:${decimal},${decimal},${decimal},${decimal}$`);

/** From the top left corner; in fractions of the picture, unless its name says pixels. */
export interface Region {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface MediaPart extends Partial<TimeSpan> {
  region?: Region;
}

interface PictureSize {
  width?: number;
  height?: number;
}

export function parseMediaRef(text: string): (MediaPart & { fileId: string }) | undefined {
  const [, fileId, fragment = ''] = /^media:([0-9a-f]{64})(?:#(.*))?$/s.exec(text.trim()) ?? [];
  if (!fileId) return undefined;
  const parts = fragment.split('&').filter(Boolean).map(parsePart);
  return parts.every(Boolean) ? Object.assign({ fileId }, ...parts) : undefined;
}

export function printMediaRef(fileId: string, { startMs, endMs, region }: MediaPart = {}): string {
  const seconds = (ms: number) => (ms / secondMs).toFixed(3);
  const percent = (fraction: number) => Math.round(fraction * 1000) / 10;
  const fragment = [
    startMs !== undefined && endMs !== undefined && `t=${seconds(startMs)},${seconds(endMs)}`,
    region && `xywh=percent:${regionNumbers(region).map(percent).join(',')}`,
  ].filter(Boolean);
  return `media:${fileId}${fragment.length > 0 ? `#${fragment.join('&')}` : ''}`;
}

/** Of a media reference, or of a text that ends in the id, as a stored file's path does. */
export function fileIdOf(text: string): string | undefined {
  const lower = text.trim().toLowerCase();
  return parseMediaRef(lower)?.fileId ?? /^[0-9a-f]{64}$/.exec(lower.slice(-64))?.[0];
}

/** Nothing for a reference to a whole file. */
export function describeMediaRef(text: string, size: PictureSize) {
  const part = parseMediaRef(text.toLowerCase());
  return part && (part.region || part.endMs) ? describeMediaPart(part, size) : undefined;
}

export function describeMediaPart({ startMs, endMs, region }: MediaPart, { width, height }: PictureSize) {
  const span = timeSpan(startMs, endMs);
  return {
    ...(span && {
      span: timeRange(span.startMs, span.endMs),
      start: span.startMs / secondMs,
      end: span.endMs / secondMs,
    }),
    ...(region && { region }),
    ...(region && width && height ? { regionPx: regionInPixels(region, width, height) } : {}),
  };
}

export function regionNumbers({ x, y, width, height }: Region): number[] {
  return [x, y, width, height];
}

/** Nothing unless the area has a size and lies within the picture, give or take a rounding. */
export function regionOf([x = 0, y = 0, width = 0, height = 0]: number[]): Region | undefined {
  const fits = (start: number, length: number) => length > 0 && start + length <= 1.0001 + Number.EPSILON;
  return fits(x, width) && fits(y, height) ? { x, y, width, height } : undefined;
}

function parsePart(part: string): MediaPart | undefined {
  const times = timePart.exec(part);
  if (times) return timeSpan(mediaMs(Number(times[1])), mediaMs(Number(times[2])));
  const percents = areaPart.exec(part)?.slice(1) ?? [];
  const region = regionOf(percents.map((percent) => Number(percent) / 100));
  return region && { region };
}

function regionInPixels(region: Region, width: number, height: number): Region {
  return {
    x: Math.round(region.x * width),
    y: Math.round(region.y * height),
    width: Math.max(1, Math.round(region.width * width)),
    height: Math.max(1, Math.round(region.height * height)),
  };
}
