import { chmodSync, lstatSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual as same } from 'node:util';
import { attempt } from '../../../../common/attempt.ts';
import { errorText } from '../../../../common/errors.ts';
import { findSecrets } from '../../../../common/redaction/find-secrets.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import { sigOf } from '../../../../machine/files/read-text-file.ts';
import type { Services } from '../../../services.ts';
import { rejectedPath } from '../../../storage/text-files/rejected-file.ts';
import { TextDocument } from '../../../storage/text-files/text-document.ts';
import { storeFoundSecrets } from '../capture/store-found-secrets.ts';
import { guardsPayment } from '../secret-refusal.ts';
import type { SecretVault } from '../secret-vault.ts';
import { freeSecretId } from '../vault/new-secret-id.ts';
import { type CatalogEntry, catalogEntries, cleanSection, maskForFile, type Section } from './catalog-entries.ts';
import type { RouteProblem } from './route-problems.ts';

const maxMaskedBytes = 16 * mebibyte;

const comment =
  '# The secrets of this route, like a skill index – never a value (values stay encrypted in the app; agents use secret://<id>). Edit a name (## heading), a description or the tags; id, kind, source and fields are set by the app.';
const detailLine = /^\s*-\s*(id|kind|tags|source|access|fields)\s*:(.*)$/i;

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

  /** The vault has deleted an entry. One that still lacks its value stands in the file alone. */
  deleted(id: string): void {
    this.#unvalued = this.#unvalued.filter((entry) => entry.id !== id);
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
    // Keys that stood in the file go from it.
    services.secrets.options.db.toDisk();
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

/** Keeps a file that the app cannot use as the rejected copy, masked as far as it can be read. Throws when it cannot. */
function keepUnusable(
  vault: SecretVault,
  document: Pick<TextDocument, 'file' | 'keepRejected' | 'writeRejected'>,
): void {
  const status = lstatSync(document.file);
  const bytes =
    status.isFile() && status.size <= maxMaskedBytes ? attempt(() => readFileSync(document.file)) : undefined;
  const isUtf16 = bytes?.[0] === 0xff && bytes[1] === 0xfe;
  const text = bytes?.toString(isUtf16 ? 'utf16le' : 'utf8') ?? '';
  const masked = maskForFile(vault, text);
  if (masked !== text) document.writeRejected(masked);
  else if (!document.keepRejected()) throw new Error('The file could not be moved aside.');
  else if (status.isFile()) attempt(() => chmodSync(rejectedPath(document.file), 0o600));
}

type EditServices = Pick<Services, 'secrets' | 'security' | 'log'>;

interface TakenEdit {
  unvalued: CatalogEntry[];
  taken: boolean;
  problem?: RouteProblem;
}

/**
 * Takes an edited file into the vault. `written` is what the app last wrote there: what still stands as it was written
 * is no edit, and must not undo a change that the vault had meanwhile.
 */
async function takeEdit(
  services: EditServices,
  route: string,
  text: string,
  written: ReadonlyMap<string, CatalogEntry>,
): Promise<TakenEdit> {
  const { secrets: vault } = services;
  const { sections, hasLooseText } = parseRouteText(text);
  const edit: TakenEdit = {
    unvalued: [],
    taken: await storePastedKeys(services, text),
    problem: hasLooseText ? 'invalid' : undefined,
  };
  const entries = catalogEntries(vault);
  const seen = new Set<string>();
  for (const section of withIds(
    services,
    sections.map((read) => cleanSection(vault, read)),
  )) {
    const { id } = section;
    const [entry, last] = [entries.get(id), written.get(id)];
    if (!section.name || seen.has(id) || (!entry && vault.find(id))) edit.problem = 'invalid';
    else if (entry) await takeSection(services, edit, { ...section, route }, entry, last && cleanSection(vault, last));
    else if (!last || last.missing) {
      const kind = maskForFile(vault, section.kind) || 'api_key';
      if (section.fields.length > 0) edit.problem ??= 'read-only';
      edit.unvalued.push({ ...section, kind, fields: [], route, missing: true });
    }
    seen.add(id);
  }
  return edit;
}

/** A key may not stay in the file, and masking alone would lose it. */
async function storePastedKeys(services: EditServices, text: string): Promise<boolean> {
  const found = findSecrets(services.secrets.redact(text), { apps: false });
  if (found.length === 0) return false;
  const { newIds } = await services.secrets.captures.run(() => storeFoundSecrets(services, text, found));
  return newIds.length > 0;
}

function withIds({ secrets: vault }: EditServices, sections: Section[]): Section[] {
  const inFile = new Set(sections.map(({ id }) => id.toLowerCase()));
  const isUsable = (id: string) => vault.store.hasId(id) || (/^[\w-]{1,64}$/.test(id) && maskForFile(vault, id) === id);
  return sections.map((section) => {
    if (isUsable(section.id)) return section;
    const id = freeSecretId(vault.store, (id) => inFile.has(id) || vault.store.hasId(id), section.name);
    inFile.add(id);
    return { ...section, id };
  });
}

async function takeSection(
  { secrets: vault, security, log }: EditServices,
  edit: TakenEdit,
  section: CatalogEntry,
  entry: CatalogEntry,
  last?: CatalogEntry,
): Promise<void> {
  const isEdited = (key: keyof CatalogEntry) => !same(section[key], entry[key]) && !same(section[key], last?.[key]);
  const { id } = entry;
  const moves = isEdited('route');
  // Agents can write these files, and the route is what keeps payment data from them.
  const opensPayment = moves && entry.route === 'payment' && guardsPayment(security.current());
  if (opensPayment || isEdited('kind') || isEdited('source') || isEdited('fields')) edit.problem ??= 'read-only';
  if (opensPayment || !(moves || isEdited('name') || isEdited('purpose') || isEdited('tags'))) return;

  const group = vault.store.group(id);
  const stored = group ?? vault.store.secret(id);
  if (!stored) return;
  const change = {
    id,
    kind: stored.kind,
    label: isEdited('name') ? section.name : stored.label,
    description: isEdited('purpose') ? section.purpose : undefined,
    tags: isEdited('tags') ? section.tags : undefined,
    route: moves ? section.route : entry.route,
  };
  try {
    await (group ? vault.saveGroup(change) : vault.save(change));
    edit.taken = true;
  } catch (error) {
    log.warn(moves ? 'secret file entry not moved' : 'secret file entry not taken over', {
      id,
      error: errorText(error),
    });
    edit.problem = 'invalid';
  }
}

function routeText(route: string, sections: readonly Section[]): string {
  const sorted = sections.toSorted((a, b) => a.name.localeCompare(b.name) || a.id.localeCompare(b.id));
  return ['---', `route: ${route}`, comment, '---', sorted.map(sectionText).join('\n\n')].join('\n').trimEnd();
}

function sectionText({ id, name, kind, tags, source, fields, purpose }: Section): string {
  const details = Object.entries({ id, kind, tags: tags.join('; '), source, fields: fields.join('; ') });
  const lines = details.flatMap(([key, value]) => (value ? `- ${key}: ${value}` : []));
  return [`## ${name}`, ...lines, ...(purpose ? ['', escapeHeadings(purpose)] : [])].join('\n');
}

function escapeHeadings(purpose: string): string {
  return purpose.replace(/(?<=^|\n)(?= *#{1,6}(?:\s|$))/g, ' ');
}

/** `hasLooseText`: somebody's words stand where the app's next write has no place for them. */
function parseRouteText(text: string): { sections: Section[]; hasLooseText: boolean } {
  const [head = '', ...bodies] = `\n${text}`.split(/\n##(?=\s|$)/);
  const isOurs = (line: string) => line === comment || /^(?:---|route:\s*[\w-]*)?$/.test(line);
  const read = bodies.map(parseSection);
  return {
    sections: read.map(({ section }) => section),
    hasLooseText: !head.split('\n').every((line) => isOurs(line.trim())) || read.some(({ repeats }) => repeats),
  };
}

function parseSection(body: string): { section: Section; repeats: boolean } {
  const [heading = '', ...lines] = body.split('\n');
  const details = new Map<string, string>();
  let repeats = false;
  let at = 0;
  for (const line of lines) {
    const [, key, value = ''] = detailLine.exec(line) ?? [];
    if (!key && (line.trim() || details.size > 0)) break;
    if (key) {
      repeats ||= details.has(key.toLowerCase());
      details.set(key.toLowerCase(), oneLine(value));
    }
    at++;
  }
  const detail = (key: string) => details.get(key) ?? '';
  const list = (key: string) =>
    detail(key)
      .split(';')
      .flatMap((piece) => piece.trim() || []);
  const purpose = lines
    .slice(at)
    .map((line) => line.replace(/^ (?= *#{1,6}(?:\s|$))/, ''))
    .join('\n')
    .trim();
  const section = {
    id: detail('id'),
    name: oneLine(heading),
    purpose,
    kind: detail('kind'),
    tags: list('tags'),
    source: detail('source'),
    fields: list('fields'),
  };
  return { section, repeats };
}
