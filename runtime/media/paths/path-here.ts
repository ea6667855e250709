import { isAbsolute, resolve } from 'node:path';
import { rejectParam } from '../../../common/fields/params.ts';
import { asOnDisk } from '../../../machine/files/as-on-disk.ts';
import type { Services } from '../../services.ts';
import { movedPath } from '../../storage/workspace/former-places.ts';
import { takenCopy } from '../../storage/workspace/taken-files.ts';
import { checkNetHost } from '../opening/net-hosts.ts';

/** The entry of all that opens a path of this PC for somebody: gives it normalised. */
export function pathHere(services: Pick<Services, 'kv' | 'paths' | 'outside'>, path: string): string {
  checkNetHost(services.kv, path);
  if (!isAbsolute(path)) rejectParam('path', 'an absolute path');
  const { paths, outside } = services;
  return movedPath(takenCopy(services, asOnDisk(resolve(path))), { ...paths, home: outside.home });
}
