import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { systemErrorCode } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { asNumber, asObject, asObjects, asText, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Outside } from '../../outside/outside.ts';
import type { LibraryEntry } from './library-entry.ts';
import { readLibraryEntry } from './library-entry.ts';
import { catalogUrl, libraryGet, requireLibraryBaseUrl } from './library-get.ts';

const maxPackedBytes = 16 * mebibyte;
const maxUnpackedBytes = 64 * mebibyte;
const tooLarge = 'the catalogue is too large';

/** Nothing when the published catalogue is the one stored: then only its small meta file was fetched. */
export async function fetchCatalog(
  outside: Outside,
  storedHash: string,
): Promise<{ sha256: string; entries: LibraryEntry[] } | undefined> {
  const metaBytes = await libraryGet(`${requireLibraryBaseUrl(outside)}catalog-meta.json`, 4096);
  const meta = parseObject(metaBytes, 'catalog-meta.json');
  const [sha256, bytes] = [asText(meta.sha256), asNumber(meta.bytes) ?? 0];
  if (meta.v !== 1 || !/^[0-9a-f]{64}$/.test(sha256) || !Number.isInteger(bytes) || bytes <= 0) {
    throw new Error('catalog-meta.json is not of format 1');
  }
  if (bytes > maxPackedBytes) throw new Error(tooLarge);
  if (sha256 === storedHash) return undefined;

  const packed = await libraryGet(catalogUrl(outside), maxPackedBytes, minuteMs);
  if (sha256Hex(packed) !== sha256) throw new Error('the catalogue does not match its meta (it is being replaced)');
  const unpacked = await promisify(gunzip)(packed, { maxOutputLength: maxUnpackedBytes }).catch((error) => {
    throw new Error(systemErrorCode(error) === 'ERR_BUFFER_TOO_LARGE' ? tooLarge : 'the catalogue is no gzip');
  });
  const { v, entries } = parseObject(unpacked, 'the catalogue');
  if (v !== 1 || !Array.isArray(entries)) throw new Error('the catalogue is not of format 1');
  return { sha256, entries: asObjects(entries).flatMap((entry) => readLibraryEntry(entry) ?? []) };
}

function parseObject(bytes: Buffer, what: string): JsonObject {
  const value = tryParseJson(bytes.toString());
  if (value === undefined) throw new Error(`${what} is no JSON`);
  return asObject(value);
}
