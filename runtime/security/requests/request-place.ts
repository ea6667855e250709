import { statSync } from 'node:fs';
import system, { type PlatformPath, posix, win32 } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { RequestPlace } from '../../../common/records/security-request.ts';
import { appKey, type GateCapability } from '../../../common/security/security-settings.ts';
import { normalizeHost } from '../../../common/web-hosts.ts';
import { realPathReadings, realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import type { GateRequest, GateStep } from '../gate/gate-request.ts';

/** What "Always: <place>" would open; never a whole drive. */
export function requestPlace(
  step: GateStep & Pick<GateRequest, 'replyTo'>,
  workspace: string,
): RequestPlace | undefined {
  const { capability, site = '', app = '', login, connector, elsewhere, replyTo = '', hearer } = step;
  const placeOf = (kind: RequestPlace['kind'], value: string) => (value ? { kind, value } : undefined);
  if (login) return placeOf('login', `${login.label} on ${login.site}`);
  if (connector) return placeOf('connector', connector.name);
  if (capability === 'message') return hearer ? placeOf('person', hearer.name) : placeOf('reply', replyTo);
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
  /** The one file that is covered. */
  file?: string;
}

/** The answer to such a step is for that step alone. */
export const noSeries: Series = { settles: [], settledBy: [] };

const oneWindow = 'window ';

/** How much of a place a series covers, beside its files, pages or steps themselves. */
type Extent =
  | `${typeof oneWindow}${string}`
  | 'listed'
  | 'listed with all below'
  | 'with its folders'
  | 'this file'
  | `knowing ${string}`
  | `at ${string}`;

/** Parted by what no name can hold, or a folder's name could say that all folders of another one are covered. */
function seriesKey(capability: GateCapability, place: string, extent = '', elsewhere = ''): string {
  return [capability, place, extent, elsewhere].join('\0');
}

/** The pages of a site. */
export function seriesOfSite(site: string): string {
  return seriesKey('web', normalizeHost(site));
}

/** What a turn for others may change of the files that were there: this one alone. `path` is real. */
export function seriesOfFile(path: string, elsewhere?: string): string {
  return seriesKey('write', path, 'this file', elsewhere);
}

/** What such a turn has made, and so may read. */
export function seriesOfMade(path: string): string {
  return seriesKey('read', path, 'this file');
}

/** The site or the program of this PC that a series is about, be it one of its windows alone. */
export function placeOfSeries(wanted: 'web' | 'computer', key: string): string | undefined {
  const [capability, place, extent, elsewhere] = key.split('\0');
  const isWhole = !extent || (wanted === 'computer' && extent.startsWith(oneWindow));
  return capability === wanted && isWhole && !elsewhere ? place : undefined;
}

/**
 * A folder read as a whole stands for the files in it too. Hidden files keep keys and settings, so each is a question of
 * its own, and so is each file that was there, where others than the owner want it changed. An errand that goes on into the
 * folders below asks once more, and then for all of them: `isAllowed` tells what the turn may do already. The home folder
 * holds all that somebody has, and is never opened with what lies below, nor are folders of another PC, where that one is
 * unknown.
 */
export function seriesOf(
  step: GateStep & Pick<GateRequest, 'file' | 'opens'>,
  { workspace, home }: { workspace: string; home: string },
  isAllowed: (key: string) => boolean,
): Series {
  const { capability, connector, elsewhere } = step;
  const matter = step.lists ? 'windows' : step.matter;
  if (matter) {
    const key = seriesKey(capability, '', matter, elsewhere);
    return { settles: [key], settledBy: [key] };
  }
  const place = requestPlace(step, workspace);
  if (!place || !['read', 'write', 'web', 'computer'].includes(capability)) return noSeries;
  const file = fileAt(step, workspace);
  // A site is the same from any PC; a folder or a program there is another one.
  const pc = capability === 'web' ? undefined : elsewhere;
  const keyOf = (where: string, extent?: Extent) => seriesKey(capability, where, extent, pc);
  if (step.window && !elsewhere) {
    const { hwnd, file: document } = step.window;
    const [own = '', ...wider] = [...(document ? [`${hwnd} ${document}`] : []), `${hwnd}`].map((one) =>
      keyOf(place.value, `${oneWindow}${one}`),
    );
    // What was new and had no name gets one when it is saved.
    return { settles: [own], settledBy: [own, ...wider, keyOf(place.value)] };
  }
  if (!file) {
    const key = keyOf(connector?.key ?? place.value);
    if (!step.opens) return { settles: [key], settledBy: [key] };
    // Of somebody outside, only links of that site follow, until the turn has more to tell.
    const { isLink, last } = step.opens;
    const known = keyOf(place.value, isLink ? `knowing ${last}` : `at ${step.address}`);
    return { settles: [known, key], settledBy: [known] };
  }
  const { folder } = file;
  const isFolder = file.real === folder;
  if (isFolder && capability !== 'read') return noSeries;
  if (step.file === 'there') {
    const key = seriesOfFile(file.real, pc);
    return { settles: [key], settledBy: [key], file: file.real };
  }
  if (!isFolder && file.isHidden) return noSeries;
  const own = isFolder ? [keyOf(folder, 'listed'), keyOf(folder)] : [keyOf(folder)];
  const listed = capability === 'read' ? [keyOf(folder, 'listed'), keyOf(folder, 'listed with all below')] : [];
  const realHome = resolveRealPath(home);
  const whole = elsewhere ? [] : [folder, ...file.above].filter((one) => !realPathWithin(one, realHome));
  const isFurther = file.above.some((one) => isAllowed(keyOf(one)));
  const withFolders = whole.map((one) => keyOf(one, 'with its folders'));
  // Whoever searches all that lies there reads what they find.
  if (isFolder && step.isDeep) {
    const settles = [keyOf(folder, 'listed with all below'), ...own];
    const isWhole = whole.includes(folder);
    return {
      settles: isWhole ? [keyOf(folder, 'with its folders'), ...settles] : settles,
      settledBy: [...settles.slice(0, 1), ...withFolders],
      below: isWhole ? folder : undefined,
    };
  }
  const below = isFurther ? (whole.findLast((one) => isAllowed(keyOf(one))) ?? whole[0]) : undefined;
  return {
    settles: [...(below ? [keyOf(below, 'with its folders')] : []), ...own],
    settledBy: [...new Set([...own.slice(0, 1), ...listed]), ...withFolders],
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
