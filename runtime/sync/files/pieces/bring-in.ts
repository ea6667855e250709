import { join } from 'node:path';
import { errorText, OstrelError, systemErrorCode } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { NoWay } from '../../../../common/try-ways.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import type { Services } from '../../../services.ts';
import type { FileVersion } from '../mirror/file-version.ts';
import { HasChanged, NobodyHasIt } from '../mirror/mirrored-tree.ts';
import { holdersOf } from './own-holders.ts';
import { pullFile } from './pull-file.ts';

interface Source {
  /** Names the file in "sync.file". */
  request: JsonObject;
  /** The device that sent the version. */
  from?: string;
  folder: string;
  ending: string;
}

/** Brings the bytes of a version from another PC, and says where they lie. */
export async function bringIn(
  services: Pick<Services, 'pcs' | 'devices'>,
  { sha, size }: Pick<FileVersion, 'sha' | 'size'>,
  { request, from, folder, ending }: Source,
): Promise<string> {
  const name = sha256Hex(JSON.stringify([sha, request]));
  const part = join(folder, `${name.slice(0, 32)}${ending}`);
  const holders = holdersOf(services, request, { most: size, first: from });
  try {
    await pullFile(part, { sha, size }, holders);
    return part;
  } catch (error) {
    const cause = error instanceof Error && error.cause ? ` – ${errorText(error.cause)}` : '';
    const message = `not pulled: ${errorText(error)}${cause}`;
    const asked = new Set(holders.map((holder) => holder.name));
    const misses = error instanceof NoWay ? error.misses : [];
    const isGone = services.pcs.own().every(({ id }) => asked.has(id)) && misses.every(saysNo) && misses.length > 0;
    const hasChanged = misses.some((miss) => miss.way === from && saysNo(miss));
    const Failure = isGone ? NobodyHasIt : hasChanged ? HasChanged : Error;
    throw new Failure(message, { cause: error });
  }
}

/** It answered, but has another content or none. That the disk here is full says nothing of that. */
function saysNo({ error }: NoWay['misses'][number]): boolean {
  return error instanceof OstrelError
    ? error.code === 'not_found' && error.details?.reachable !== false
    : error !== undefined && systemErrorCode(error) === undefined;
}
