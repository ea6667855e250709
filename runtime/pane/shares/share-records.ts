import { withoutEnd } from '../../../common/text/without-end.ts';
import type { Services } from '../../services.ts';

const namespace = 'pane.shares';
const sites = 'pane.sites';
const older = 'noted';

export interface SharePlace {
  person: string;
  pc: string;
  space: string;
}

interface ShareRecord {
  /** Never the owner, who sees everything here. */
  people: string[];
  places: SharePlace[];
}

/** Who sees what of this PC, by share key. Each change reads and writes in one step. */
export class ShareRecords {
  constructor(private readonly services: Pick<Services, 'kv' | 'clock'>) {}

  get(key: string): ShareRecord {
    return this.services.kv.get<ShareRecord>(namespace, key) ?? { people: [], places: [] };
  }

  keys(): string[] {
    return this.services.kv.list(namespace).map(({ key }) => key);
  }

  add(key: string, place: SharePlace, person?: string): void {
    const { people, places } = this.get(key);
    const others = places.filter(
      ({ person: who, pc, space }) => who !== place.person || pc !== place.pc || space !== place.space,
    );
    const isNew = person !== undefined && !people.includes(person);
    this.#set(key, { people: isNew ? [...people, person] : people, places: [...others, place] });
  }

  /** Gives the places that go with them. */
  drop(key: string, isDropped: (person: string) => boolean): SharePlace[] {
    const { people, places } = this.get(key);
    this.#set(key, {
      people: people.filter((person) => !isDropped(person)),
      places: places.filter(({ person }) => !isDropped(person)),
    });
    return places.filter(({ person }) => isDropped(person));
  }

  /** Whether the person sees what stands under the key, by itself or in a folder that they see. */
  includes(key: string, person: string): boolean {
    if (this.get(key).people.includes(person)) return true;
    const path = pathOfKey(key);
    return (
      path !== undefined &&
      this.keys().some((shared) => {
        const folder = pathOfKey(shared);
        return folder !== undefined && liesIn(path, folder) && this.get(shared).people.includes(person);
      })
    );
  }

  /** The host that was shown, also to those who see the page in a chat's area; nothing for a page never shown. */
  site(key: string): string | undefined {
    return this.services.kv.get<string>(sites, key);
  }

  /** Once for each company. */
  noteOlder(sitesThen: () => Record<string, string>): void {
    if (this.site(older) !== undefined) return;
    this.setSite(older, '');
    for (const [key, site] of Object.entries(sitesThen())) this.setSite(key, site);
  }

  setSite(key: string, site: string): void {
    const { kv, clock } = this.services;
    kv.set(sites, key, site, clock.now());
  }

  #set(key: string, record: ShareRecord): void {
    const { kv, clock } = this.services;
    if (record.people.length + record.places.length > 0) kv.set(namespace, key, record, clock.now());
    else kv.delete(namespace, key);
  }
}

function pathOfKey(key: string): string | undefined {
  return key.startsWith('path:') ? key.slice('path:'.length) : undefined;
}

function liesIn(path: string, folder: string): boolean {
  const [inner, outer] = [comparable(path), withoutEnd(comparable(folder), /\//)];
  // A way back up would lead out of the folder.
  if (inner.split('/').includes('..')) return false;
  return inner === outer || inner.startsWith(`${outer}/`);
}

function comparable(path: string): string {
  const slashed = path.replaceAll('\\', '/');
  return process.platform === 'linux' ? slashed : slashed.toLowerCase();
}
