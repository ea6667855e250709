import { posix, win32 } from 'node:path';

export function pathParts(path: string): string[] {
  return path.split(/[\\/]/).filter(Boolean);
}

/** Equal for two spellings of one name: Windows ignores case. */
export function pathKey(path: string, platform = process.platform): string {
  return platform === 'win32' ? path.toLowerCase() : path;
}

export function samePath(a: string, b: string, platform = process.platform): boolean {
  const { resolve } = platform === 'win32' ? win32 : posix;
  return pathKey(resolve(a), platform) === pathKey(resolve(b), platform);
}
