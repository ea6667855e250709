import { mebibyte } from '../../../common/sizes.ts';

const gibibyte = 1024 * mebibyte;

export function sizeText(bytes: number): string {
  if (bytes >= gibibyte) return `${(bytes / gibibyte).toFixed(1)} GB`;
  return `${Math.max(1, Math.round(bytes / mebibyte))} MB`;
}
