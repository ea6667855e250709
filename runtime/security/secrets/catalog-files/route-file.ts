import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { sigOf } from '../../../../machine/files/read-text-file.ts';
import type { Services } from '../../../services.ts';
import { TextDocument } from '../../../storage/text-files/text-document.ts';
import { type CatalogEntry, catalogEntries, cleanSection, maskForFile } from './catalog-entries.ts';
import { keepUnusable } from './keep-unusable.ts';
import type { RouteProblem } from './route-problems.ts';
import { routeText } from './route-text.ts';
import type { EditServices } from './take-edit.ts';
import { takeEdit } from './take-edit.ts';

export type RouteOutcome = 'written' | 'same' | 'taken' | 'problem' | 'missing' | 'skipped';
export type RouteServices = EditServices & Pick<Services, 'clock' | 'rootWatcher'>;

const leastLimits = { maxBytes: 256 * 1024, maxChars: 200_000 };

/** One route's file, kept in step with the vault in both directions. */
export class RouteFile {
  readonly document: TextDocument<RouteProblem>;
  readonly #limits = { ...leastLimits };
  #unvalued: CatalogEntry[] = [];
  #written = new Map<string, CatalogEntry>();
  #writtenText = '';

  constructor(
    private readonly services: RouteServices,
    folder: string,
    readonly route: string,
  ) {
    const { clock, rootWatcher, log } = services;
    const onNotice = () => {
      const problem = this.document.notice?.problem;
      if (problem) log.warn('secret file notice', { route, problem });
    };
    this.document = new TextDocument({
      file: join(folder, `${route}.md`),
      limits: this.#limits,
      clock,
      writes: rootWatcher,
      onNotice,
    });
  }

  /** The entries that the file names and the vault still lacks. */
  get unvalued(): CatalogEntry[] {
    const { secrets } = this.services;
    return this.#unvalued.filter(({ id }) => !secrets.store.hasId(id)).map((entry) => cleanSection(secrets, entry));
  }

  async reconcile(catalog: ReadonlyMap<string, CatalogEntry>): Promise<RouteOutcome> {
    const { document } = this;
    const expected = routeText(this.route, this.#entriesOf(catalog));
    // A large import makes a long file, which must still be open to edits.
    this.#limits.maxChars = Math.max(leastLimits.maxChars, 2 * expected.length);
    this.#limits.maxBytes = Math.max(leastLimits.maxBytes, 2 * Buffer.byteLength(expected));

    const read = document.safeCheck();
    if (read.kind === 'missing') {
      this.#unvalued = [];
      this.#write(catalog, undefined);
      return this.#written.size > 0 ? 'written' : 'skipped';
    }
    if (!document.isOutside(read)) {
      if (expected === this.#writtenText) return this.#settled();
      this.#write(catalog, read.sig);
      return 'written';
    }
    if (read.kind === 'ok') return this.#takeOver(read, catalog);
    keepUnusable(this.services.secrets, document);
    this.#write(catalog, sigOf(document.file));
    document.setNotice(read.problem);
    return 'problem';
  }

  async #takeOver(
    { text, sig }: { text: string; sig: string },
    before: ReadonlyMap<string, CatalogEntry>,
  ): Promise<RouteOutcome> {
    const { document, services } = this;
    if (this.#adopt(text, sig, before)) return this.#settled();
    const { unvalued, taken, problem } = await takeEdit(services, this.route, text, this.#written);
    this.#unvalued = unvalued;
    // When the copy cannot be kept, this throws and the person's file stays.
    if (problem) document.writeRejected(maskForFile(services.secrets, text));
    const catalog = catalogEntries(services.secrets);
    if (!this.#adopt(text, sig, catalog)) this.#write(catalog, sig);
    document.setNotice(problem);
    return problem ? 'problem' : taken ? 'taken' : this.#settled();
  }

  /** A file that reads as the app would write it is left as the editor saved it. */
  #adopt(text: string, sig: string, catalog: ReadonlyMap<string, CatalogEntry>): boolean {
    const entries = this.#entriesOf(catalog);
    if (entries.length === 0 || text !== routeText(this.route, entries)) return false;
    this.document.adopt(sig);
    this.document.setNotice(undefined);
    this.#remember(entries, text);
    return true;
  }

  /** `sig` is that of the file as it was read. A later save of the person's is never written over. */
  #write(catalog: ReadonlyMap<string, CatalogEntry>, sig: string | undefined): void {
    const { document } = this;
    const checkUnchanged = () => {
      if (sigOf(document.file) !== sig) throw new Error('The file was changed meanwhile.');
    };
    const entries = this.#entriesOf(catalog);
    const text = routeText(this.route, entries);
    if (entries.length > 0) document.write(text, checkUnchanged);
    else if (sig !== undefined) {
      checkUnchanged();
      rmSync(document.file, { force: true });
      this.services.rootWatcher.wrote(document.file);
      document.forget();
    }
    this.#remember(entries, text);
  }

  #remember(entries: CatalogEntry[], text: string): void {
    this.#written = new Map(entries.map((entry) => [entry.id, entry]));
    this.#unvalued = entries.filter(({ missing }) => missing);
    this.#writtenText = text;
  }

  #entriesOf(catalog: ReadonlyMap<string, CatalogEntry>): CatalogEntry[] {
    return [...[...catalog.values()].filter(({ route }) => route === this.route), ...this.unvalued];
  }

  #settled(): RouteOutcome {
    return this.#unvalued.length > 0 ? 'missing' : 'same';
  }
}
