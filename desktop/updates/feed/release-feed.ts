import { compareVersions } from '../../../common/compare-versions.ts';
import { asObject, tryParseJson } from '../../../common/json.ts';
import { UpdateError } from '../updater.ts';

export interface ReleasedFile {
  /** A name beside the feed. */
  url: string;
  /** In base64. */
  sha512: string;
  size: number;
}

export interface Release {
  version: string;
  files: ReleasedFile[];
}

/** Lies beside the files of a release, which it describes. */
export const feedFile = (platform: NodeJS.Platform): string =>
  `latest-${{ win32: 'windows', darwin: 'mac' }[platform as string] ?? 'linux'}.json`;

const mostBytes = 2 ** 31;

/** Files with a strange name, or without a whole checksum, are left out. */
export function readRelease(text: string): Release {
  const { version, files } = asObject(tryParseJson(text));
  if (typeof version !== 'string' || version.length > 64 || Number.isNaN(compareVersions(version, version))) {
    throw new UpdateError('ERR_UPDATER_INVALID_FEED', 'The release feed names no version.');
  }
  return { version, files: (Array.isArray(files) ? files : []).flatMap(readFile) };
}

function readFile(value: unknown): ReleasedFile | [] {
  const { url, sha512, size } = asObject(value);
  if (typeof url !== 'string' || !/^\w[\w.-]{0,99}$/.test(url)) return [];
  if (typeof sha512 !== 'string' || Buffer.from(sha512, 'base64').length !== 64) return [];
  if (!Number.isSafeInteger(size) || Number(size) < 1 || Number(size) > mostBytes) return [];
  return { url, sha512, size: Number(size) };
}
