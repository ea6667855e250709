// Pictures of a report: painted, no larger than needed, and within their share of the report's bytes.
import { drawMarks } from './draw-marks.ts';
import type { PaintMark } from './feedback-draft.ts';
import { fittedSize, type PictureSize, scaledSize } from './picture-size.ts';

const jpegStart = 'data:image/jpeg;base64,';
const qualities = [0.85, 0.7, 0.55];
const scales = [0.75, 0.5, 0.35, 0.25];

/** As a JPEG data address. What lies under the paint is gone from it. */
export async function fitImageForReport(src: string, marks: readonly PaintMark[], maxBytes: number): Promise<string> {
  const image = await decodePicture(src);
  const full = drawn(image, fittedSize({ width: image.naturalWidth, height: image.naturalHeight }));
  drawMarks(penOf(full), marks);
  for (const quality of qualities) {
    const jpeg = jpegOf(full, quality);
    if (byteLength(jpeg) <= maxBytes) return jpeg;
  }
  for (const scale of scales) {
    const jpeg = jpegOf(drawn(full, scaledSize(full, scale)), 0.7);
    if (byteLength(jpeg) <= maxBytes) return jpeg;
  }
  throw new Error('An image is too large to prepare. Try fewer or smaller images.');
}

export async function decodePicture(src: string): Promise<HTMLImageElement> {
  const image = Object.assign(new Image(), { src });
  await image.decode();
  return image;
}

/** A JPEG knows no transparency, and would show it black. */
export function drawn(picture: CanvasImageSource, size: PictureSize): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement('canvas'), size);
  const pen = penOf(canvas);
  pen.fillStyle = '#ffffff';
  pen.fillRect(0, 0, size.width, size.height);
  pen.drawImage(picture, 0, 0, size.width, size.height);
  return canvas;
}

function penOf(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  return canvas.getContext('2d') ?? fail();
}

function jpegOf(canvas: HTMLCanvasElement, quality: number): string {
  const jpeg = canvas.toDataURL('image/jpeg', quality);
  return jpeg.startsWith(jpegStart) ? jpeg : fail();
}

function byteLength(jpeg: string): number {
  return ((jpeg.length - jpegStart.length) * 3) / 4;
}

function fail(): never {
  throw new Error('The screenshot could not be prepared. Try again.');
}
