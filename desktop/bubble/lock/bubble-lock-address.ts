import { join } from 'node:path';
import { sha256Hex } from '../../../machine/encodings.ts';

interface Build {
  platform: NodeJS.Platform;
  home: string;
  product: string;
  packaged: boolean;
}

/** All companies of one person and one build meet here. Nothing where the system has no such place. */
export function bubbleLockAddress({ platform, home, product, packaged }: Build): string | undefined {
  const isWindows = platform === 'win32';
  const what = [product, packaged ? 'app' : 'dev', isWindows ? home.toLowerCase() : home].join('\n');
  const name = `tamsel-bubble-${sha256Hex(what).slice(0, 20)}`;
  if (isWindows) return `\\\\.\\pipe\\${name}`;
  // In no folder: the system frees it with the process.
  if (platform === 'linux') return `\0${name}`;
  if (platform !== 'darwin') return undefined;
  return join(home, 'Library', 'Application Support', `${product} Bubble`, `${name}.lock`);
}
