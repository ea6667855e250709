import { statSync } from 'node:fs';
import system, { type PlatformPath, posix, win32 } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { RequestPlace } from '../../../common/records/security-request.ts';
import { appKey } from '../../../common/security/security-settings.ts';
import { normalizeHost } from '../../../common/web-hosts.ts';
import type { GateStep } from '../gate/gate-request.ts';
import { realPathReadings } from '../real-path.ts';

/** What "Always: <place>" would open; never a whole drive. */
export function requestPlace(step: GateStep, workspace: string): RequestPlace | undefined {
  const { capability, site = '', app = '', login, connector } = step;
  const placeOf = (kind: RequestPlace['kind'], value: string) => (value ? { kind, value } : undefined);
  if (login) return placeOf('login', `${login.label} on ${login.site}`);
  if (connector) return placeOf('connector', connector.name);
  if (capability === 'web') return placeOf('site', normalizeHost(site));
  if (capability === 'computer') return placeOf('app', appKey(app));
  const { folder, top } = fileAt(step, workspace) ?? {};
  if (!folder || folder === top) return undefined;
  return step.elsewhere ? placeOf('elsewhere', `${folder} (${step.elsewhere})`) : placeOf('folder', folder);
}

/**
 * Names the steps that one answer may settle for a turn, widest first: those in one folder, on one site or with one app.
 * A folder read as a whole stands for the files in it too. Hidden files keep keys and settings, so each is a question of
 * its own.
 */
export function seriesKeys(step: GateStep, workspace: string): string[] {
  const { capability, connector } = step;
  const place = requestPlace(step, workspace);
  if (!place || !['read', 'write', 'web', 'computer'].includes(capability)) return [];
  const key = `${capability} ${connector?.key ?? place.value}`;
  const file = fileAt(step, workspace);
  if (!file) return [key];
  const folderKeys = [...(step.isDeep ? [`${key} with all below`] : []), `${key} as a whole`, key];
  if (file.real === file.folder) return capability === 'read' ? folderKeys : [];
  return file.isHidden ? [] : [key];
}

/** Nothing for a path with two meanings: the person could not be told which place they open. */
function fileAt({ capability, path, isFolder, elsewhere }: GateStep, workspace: string) {
  if (!path || (capability !== 'read' && capability !== 'write')) return undefined;
  if (elsewhere) return fileElsewhere(path, isFolder);
  const [real, other] = realPathReadings(path, workspace);
  if (!real || other) return undefined;
  return placed(real, attempt(() => statSync(real).isDirectory()) ?? false);
}

/** The other side may run another system, and its links cannot be followed from here. */
function fileElsewhere(given: string, isFolder = false) {
  const path = given.replace(/^\/(?=[a-z]:)/i, '');
  const system = /^([a-z]:|\\)/i.test(path) ? win32 : posix;
  return path.split(/[\\/]/).includes('..') ? undefined : placed(system.normalize(path), isFolder, system);
}

function placed(real: string, isFolder: boolean, { basename, dirname, parse }: PlatformPath = system) {
  const folder = isFolder ? real : dirname(real);
  return { real, folder, top: parse(folder).root, isHidden: basename(real).startsWith('.') };
}
