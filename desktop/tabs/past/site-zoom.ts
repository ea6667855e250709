import { asObject } from '../../../common/json.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { LateWriter } from './late-writer.ts';

/** In percent. */
const levels = [25, 33, 50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200, 250, 300, 400, 500];
const maxSites = 200;

/** How large the person wants each site. */
export class SiteZoom {
  readonly #sites: Map<string, number>;
  readonly #file: LateWriter;

  constructor(path: string, options: { log(line: string): void; timers?: Timers }) {
    const stored = Object.entries(asObject(asObject(readJsonFile(path)).sites)).filter(isSiteLevel);
    this.#sites = new Map(stored.slice(0, maxSites));
    this.#file = new LateWriter(path, () => ({ version: 1, sites: Object.fromEntries(this.#sites) }), options);
  }

  of(address: string): number {
    return this.#sites.get(siteOf(address)) ?? 100;
  }

  set(address: string, percent: number): void {
    const site = siteOf(address);
    if (!site || !levels.includes(percent)) return;
    this.#sites.delete(site);
    if (percent !== 100) this.#sites.set(site, percent);
    keepNewest(this.#sites, maxSites);
    this.#file.changed();
  }

  flush(): void {
    this.#file.flush();
  }
}

/** One step larger or smaller, as far as there is one; 0 leads back to the page's own size. */
export function zoomStep(percent: number, step: 1 | -1 | 0): number {
  if (step === 0) return 100;
  const next = step === 1 ? levels.find((level) => level > percent) : levels.findLast((level) => level < percent);
  return next ?? percent;
}

function siteOf(address: string): string {
  const url = tryParseUrl(address);
  return url && /^https?:$/.test(url.protocol) ? url.host : '';
}

function isSiteLevel(entry: [site: string, level: unknown]): entry is [string, number] {
  const [site, level] = entry;
  return /^[\w.:[\]-]{1,253}$/.test(site) && typeof level === 'number' && level !== 100 && levels.includes(level);
}
