import { statSync } from 'node:fs';
import system, { type PlatformPath, posix, win32 } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { RequestPlace } from '../../../common/records/security-request.ts';
import { appKey } from '../../../common/security/security-settings.ts';
import { normalizeHost } from '../../../common/web-hosts.ts';
import type { GateStep } from '../gate/gate-request.ts';
import { realPathReadings, realPathWithin, resolveRealPath } from '../real-path.ts';

/** What "Always: <place>" would open; never a whole drive. */
export function requestPlace(step: GateStep, workspace: string): RequestPlace | undefined {
  const { capability, site = '', app = '', login, connector, elsewhere } = step;
  const placeOf = (kind: RequestPlace['kind'], value: string) => (value ? { kind, value } : undefined);
  if (login) return placeOf('login', `${login.label} on ${login.site}`);
  if (connector) return placeOf('connector', connector.name);
  if (capability === 'web') return placeOf('site', normalizeHost(site));
  if (capability === 'computer') {
    return app && elsewhere ? placeOf('elsewhere', `${appKey(app)} (${elsewhere})`) : placeOf('app', appKey(app));
  }
  const { folder, top } = fileAt(step, workspace) ?? {};
  if (!folder || folder === top) return undefined;
  return elsewhere ? placeOf('elsewhere', `${folder} (${step.elsewhere})`) : placeOf('folder', folder);
}

export interface Series {
  /** What an answer settles for a turn, the widest first: the steps in one folder, on one site or with one app. */
  settles: string[];
  /** What settles this step, the nearest first. */
  settledBy: string[];
  /** The folder whose folders are covered too. */
  below?: string;
}

/** The answer to such a step is for that step alone. */
export const noSeries: Series = { settles: [], settledBy: [] };

/**
 * A folder read as a whole stands for the files in it too. Hidden files keep keys and settings, so each is a question of
 * its own. An errand that goes on into the folders below asks once more, and then for all of them: `isAllowed` tells what
 * the turn may do already. The home folder holds all that somebody has, and is never opened with what lies below, nor are
 * folders of another PC, where that one is unknown.
 */
export function seriesOf(
  step: GateStep,
  { workspace, home }: { workspace: string; home: string },
  isAllowed: (key: string) => boolean,
): Series {
  const { capability, connector, elsewhere } = step;
  if (step.lists) {
    const key = `list windows ${elsewhere ?? ''}`;
    return { settles: [key], settledBy: [key] };
  }
  const place = requestPlace(step, workspace);
  if (!place || !['read', 'write', 'web', 'computer'].includes(capability)) return noSeries;
  const key = `${capability} ${connector?.key ?? place.value}`;
  const file = fileAt(step, workspace);
  if (!file) return { settles: [key], settledBy: [key] };
  const isFolder = file.real === file.folder;
  if ((isFolder && capability !== 'read') || (!isFolder && file.isHidden)) return noSeries;
  if (isFolder && step.isDeep) {
    const settles = [`${key} with all below`, `${key} as a whole`, key];
    return { settles, settledBy: settles.slice(0, 1) };
  }
  const own = isFolder ? [`${key} as a whole`, key] : [key];
  const keyOf = (folder: string) => `${capability} ${elsewhere ? `${folder} (${elsewhere})` : folder}`;
  const realHome = resolveRealPath(home);
  const above = elsewhere ? [] : file.above.filter((folder) => !realPathWithin(folder, realHome));
  const isFurther = file.above.some((folder) => isAllowed(keyOf(folder)));
  const below = isFurther ? (above.findLast((folder) => isAllowed(keyOf(folder))) ?? file.folder) : undefined;
  const withFolders = (folder: string) => `${keyOf(folder)} and its folders`;
  return {
    settles: [...(below ? [withFolders(below)] : []), ...own],
    settledBy: [...own.slice(0, 1), ...[file.folder, ...above].map(withFolders)],
    below,
  };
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
  const { root: top } = parse(folder);
  // What lies in a hidden folder is as hidden from those above it.
  const above: string[] = [];
  for (let below = folder; below !== top && !basename(below).startsWith('.'); below = dirname(below)) {
    if (dirname(below) !== top) above.push(dirname(below));
  }
  return { real, folder, above, top, isHidden: basename(real).startsWith('.') };
}
