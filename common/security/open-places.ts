import { listText } from '../text/present-texts.ts';
import { withoutEnd } from '../text/without-end.ts';
import { domainAllowed } from '../web-hosts.ts';
import {
  appKey,
  type PermissionCategory,
  permissionCategories,
  permissionLabels,
  type SecuritySettings,
} from './security-settings.ts';

const maxNamed = 3;

/** Those whose switch has a choice "chosen". */
export type ChosenCategory = {
  [Name in PermissionCategory]: 'chosen' extends SecuritySettings[Name] ? Name : never;
}[PermissionCategory];

interface PlaceList {
  field: 'readFolders' | 'writeFolders' | 'webDomains' | 'computerApps';
  /** Whoever opens the one opens the other, too. */
  holds(place: string, other: string): boolean;
}

/** Where the settings keep the places that are open while the rest asks. */
export const placeLists: Readonly<Record<ChosenCategory, PlaceList>> = {
  read: { field: 'readFolders', holds: holdsFolder },
  write: { field: 'writeFolders', holds: holdsFolder },
  web: { field: 'webDomains', holds: (site, other) => domainAllowed([site], other) },
  computer: { field: 'computerApps', holds: (app, other) => appKey(app) === appKey(other) },
};

/**
 * What agents are still not asked about after a yes was taken back, since another opens the same or a part of it. `closed`:
 * what it had opened; `now`: all that is open without it.
 */
export function stillOpen(closed: Partial<SecuritySettings>, now: Omit<SecuritySettings, 'mode'>): string[] {
  return permissionCategories.flatMap((category) => {
    const list = hasPlaces(category) ? placeLists[category] : undefined;
    const places = (list && closed[list.field]) ?? [];
    const wasWhole = isWhole(closed[category]);
    if (!wasWhole && places.length === 0) return [];
    const stays = `"${permissionLabels[category]}" stays open`;
    if (isWhole(now[category])) return `${stays} as a whole`;
    const open = (list && now[category] === 'chosen' && now[list.field]) || [];
    if (wasWhole) return open.length > 0 ? `${stays} for ${named(open)}` : [];
    return places.flatMap((place) => {
      const by = open.find((other) => list?.holds(other, place));
      if (by !== undefined) return `${stays} for ${place}${by === place ? '' : `, which is part of ${by}`}`;
      const within = open.filter((other) => list?.holds(place, other));
      return within.length > 0 ? `${stays} for ${named(within)}` : [];
    });
  });
}

export function hasPlaces(category: PermissionCategory): category is ChosenCategory {
  return category in placeLists;
}

function isWhole(value: unknown): boolean {
  return value === 'yes' || value === 'all';
}

function named(places: readonly string[]): string {
  const more = places.length - maxNamed;
  return listText(more > 0 ? [...places.slice(0, maxNamed), `${more} more`] : places);
}

/** Windows takes a name in any case, and either slash. */
function holdsFolder(folder: string, path: string): boolean {
  const [outer, inner] = [folder, path].map((one) => {
    const plain = withoutEnd(one.replaceAll('\\', '/'), /\//);
    return /^(?:[a-z]:|\/\/)/i.test(plain) ? plain.toLowerCase() : plain;
  });
  return inner === outer || inner?.startsWith(`${outer}/`) === true;
}
