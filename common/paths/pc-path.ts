import { attempt } from '../attempt.ts';

const drivePath = /^[a-z]:[\\/]/i;
const maxPathChars = 1024;

/** The path on a PC that a text names. `strict` wants two segments of a POSIX path, since "/help" is seldom a file. */
export function parsePath(text: string, strict = false): string | undefined {
  const written = text.trim();
  const path = /^file:/i.test(written) ? fileUrlPath(written) : written;
  if (!path || path.length > maxPathChars || /[\r\n*?<>|"{}]/.test(path)) return undefined;
  const host = networkHostOf(path);
  if (host) return isLocalHost(host) ? path : undefined;
  return drivePath.test(path) || (strict ? /^\/[^\\/\s]+\// : /^\/(?![\\/])/).test(path) ? path : undefined;
}

export function networkHostOf(path: string): string | undefined {
  return /^\\\\([^\\/\s]+)\\[^\\/\s]/.exec(path)?.[1];
}

function isLocalHost(host: string): boolean {
  if (/^\d+(\.\d+){3}$/.test(host)) return /^(10|127|192\.168|172\.(1[6-9]|2\d|3[01])|169\.254)\./.test(host);
  return /^([\w$-]+|[\w.-]+\.(local|localhost|lan|home\.arpa))$/i.test(host);
}

function fileUrlPath(url: string): string | undefined {
  const pieces = /^file:(?:\/\/([^/]*))?(\/.*)?$/i.exec(url)?.slice(1);
  const [host, path] = attempt(() => pieces?.map((piece = '') => decodeURIComponent(piece))) ?? [];
  if (host === undefined || path === undefined) return undefined;
  if (/^[a-z]:$/i.test(host)) return host + path;
  if (host && host.toLowerCase() !== 'localhost')
    return path.length > 1 ? `\\\\${host}${path.replaceAll('/', '\\')}` : undefined;
  return drivePath.test(path.slice(1)) ? path.slice(1) : path || undefined;
}

export function pathBaseName(path: string): string {
  return /^[a-z]:[\\/]*$/i.test(path) ? path : (path.split(/[\\/]/).findLast(Boolean) ?? path);
}

export function looksLikeFolder(path: string): boolean {
  return !/\.[a-z\d]{1,8}$/i.test(path);
}
