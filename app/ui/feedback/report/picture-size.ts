/** A report's pictures have no longer side than this. Paint marks count in these pixels. */
const longestSide = 1600;

export interface PictureSize {
  width: number;
  height: number;
}

export function fittedSize({ width, height }: PictureSize): PictureSize {
  return scaledSize({ width, height }, Math.min(1, longestSide / Math.max(width, height)));
}

export function scaledSize({ width, height }: PictureSize, scale: number): PictureSize {
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}
