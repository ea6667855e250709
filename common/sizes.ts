export const mebibyte = 1024 * 1024;

export const gibibyte = 1024 * mebibyte;

/** "3.2 GB", "1.5 MB", "12 KB", "80 B" */
export function byteSizeText(bytes: number): string {
  if (bytes >= gibibyte) return `${(bytes / gibibyte).toFixed(1)} GB`;
  if (bytes >= mebibyte) return `${(bytes / mebibyte).toFixed(1)} MB`;
  return bytes >= 1024 ? `${Math.round(bytes / 1024)} KB` : `${bytes} B`;
}

export function sizeAgainstLimit(size: number, limit: number): string {
  return `${byteSizeText(size)}, at most ${byteSizeText(limit)}`;
}
