import { keepNewest } from '../keep-newest.ts';
import { urlHost } from '../web-hosts.ts';
import { HiddenValues } from './hidden-values.ts';

const mostSites = 100;
/** What nobody writes in a text: eight characters and more, and not letters alone. */
const secretLook = /^(?=.*[^\p{L}])\S{8,}$/u;

/**
 * What stands in secret fields, by the site that says so. A page may call any word a secret, and as many as it likes:
 * that hides them on its own site alone, where it could leave them out as well. On others only what looks like a secret
 * stays hidden, and what the vault holds.
 */
export class HiddenBySite {
  readonly #sites = new Map<string, HiddenValues>();
  readonly #everywhere = new HiddenValues();

  /** `typing`: the values replace what was told of their field a moment before. */
  learn(values: readonly unknown[], url: string, typing = false): void {
    this.#at(url).learn(values, typing);
    const secrets = values.filter((value) => typeof value === 'string' && secretLook.test(value));
    if (secrets.length > 0) this.#everywhere.learn(secrets, typing);
  }

  /** Something stood in a secret field of the site. */
  hasAny(url: string): boolean {
    return this.#sites.get(urlHost(url))?.isEmpty === false;
  }

  /** All that is hidden in a text of this page. */
  valuesAt(url: string): string[] {
    return [...this.#at(url).values, ...this.#everywhere.values];
  }

  /** `url`: where it was entered. */
  learnStored(value: string, url: string): void {
    this.#at(url).learnStored(value);
    this.#everywhere.learnStored(value);
  }

  /** `url`: the page that the text is from. Without one it may be from any. */
  redact(text: string, url?: string): string {
    return this.#hide(text, url, (values, shown) => values.redact(shown));
  }

  redactLog(text: string, url?: string): string {
    return this.#hide(text, url, (values, shown) => values.redactLog(shown));
  }

  redactLong(text: string, url?: string): string {
    return this.#hide(text, url, (values, shown) => values.redactLong(shown));
  }

  redactWords(text: string, url?: string): string {
    return this.#hide(text, url, (values, shown) => values.redactWords(shown));
  }

  #hide(text: string, url: string | undefined, hide: (values: HiddenValues, shown: string) => string): string {
    const sites = url === undefined ? [...this.#sites.values()] : [this.#at(url)];
    return [...sites, this.#everywhere].reduce((shown, values) => hide(values, shown), text);
  }

  #at(url: string): HiddenValues {
    const site = urlHost(url);
    const values = this.#sites.get(site) ?? new HiddenValues();
    this.#sites.delete(site);
    this.#sites.set(site, values);
    keepNewest(this.#sites, mostSites);
    return values;
  }
}
