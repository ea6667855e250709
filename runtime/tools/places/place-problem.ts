import { lstatSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { samePath } from '../../../machine/files/path-keys.ts';
import { liesWithin, pathsOf } from '../../../machine/files/platform.ts';
import { resolveRealPath } from '../../../machine/files/real-path.ts';
import { type ProtectedPlace, type ProtectedPlaces, realPlaces } from './protected-places.ts';

/** Why the path may not be deleted; with `contents`, why all that is in it may not go at once. By names alone. */
export function placeProblem(
  given: string,
  { kept, open, platform }: ProtectedPlaces,
  contents = false,
): string | undefined {
  const paths = pathsOf(platform);
  const path = paths.resolve(given);
  const is = ({ dir }: ProtectedPlace) => samePath(dir, path, platform);
  const holds = (place: ProtectedPlace) => !is(place) && liesWithin(path, place.dir, platform);
  const named = ({ what, dir }: ProtectedPlace) => `${what} (${dir})`;
  if (paths.dirname(path) === path) return `${path} is the root of a drive or file system`;

  const keptItself = kept.find(is);
  if (keptItself) return `${path} is ${keptItself.what}`;
  const keptInside = kept.find(holds);
  if (keptInside) return `${path} holds ${named(keptInside)}`;
  for (const place of open) {
    if (holds(place)) return `${path} holds ${named(place)}`;
    if (!is(place) || (contents && place.bulk)) continue;
    if (contents) return `${path} is ${place.what}: its whole contents at once do not go, one entry at a time does`;
    return `${path} is ${place.what} itself: what lies inside it can go, the folder stays`;
  }
  const around = [...kept, ...open].filter(({ dir }) => liesWithin(dir, path, platform));
  const [deepest] = around.sort((a, b) => b.dir.length - a.dir.length);
  return deepest && kept.includes(deepest) ? `${path} lies inside ${named(deepest)}` : undefined;
}

/** The same, and again for where the links of the path and of the places lead. */
export function placeProblemReal(path: string, places: ProtectedPlaces, contents = false): string | undefined {
  const problem = placeProblem(path, places, contents);
  if (problem || places.platform !== process.platform) return problem;
  return placeProblem(resolveRealPath(path), realPlaces(places), contents);
}

/** A link among the folders above the path. Those that lead to the home, temp, workspace or data folder are the system's own. */
export function linkOnTheWay(path: string, { linkedOk, platform }: ProtectedPlaces): string | undefined {
  for (let folder = dirname(path); folder !== dirname(folder); folder = dirname(folder)) {
    if (linkedOk.some((dir) => liesWithin(folder, dir, platform))) return undefined;
    if (attempt(() => lstatSync(folder))?.isSymbolicLink()) return folder;
  }
  return undefined;
}

export function throwawayPlace(path: string, places: ProtectedPlaces): string | undefined {
  const real = resolveRealPath(path);
  return realPlaces(places).copyOk.find((dir) => liesWithin(dir, real, places.platform));
}
