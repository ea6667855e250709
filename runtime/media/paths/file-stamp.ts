import type { Stats } from 'node:fs';

export function fileStamp({ mtimeMs, size }: Stats): string {
  return `${Math.round(mtimeMs)}:${size}`;
}
