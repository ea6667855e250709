import { isAbsolute, resolve } from 'node:path';
import { rejectParam } from '../../../common/fields/params.ts';
import { checkNetHost } from '../../media/opening/net-hosts.ts';
import type { Services } from '../../services.ts';
import { takenCopy } from '../../storage/workspace/take-used-files.ts';
import { requireThisPc } from '../system/require-this-pc.ts';

/** The entry of every method that takes a path: gives it normalised, once it is known to be one of this PC. */
export function pathHere(services: Services, { path, device }: { path: string; device?: string }): string {
  checkNetHost(services.kv, path);
  requireThisPc(services, device);
  if (!isAbsolute(path)) rejectParam('path', 'an absolute path');
  return takenCopy(services, resolve(path));
}
