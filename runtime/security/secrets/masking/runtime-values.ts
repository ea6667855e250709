import { readdirSync, type Stats, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { isCompanyId } from '../../../../common/company-id.ts';
import type { AppFacts } from '../../../../common/desktop/host-adapter.ts';
import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { readFile, readFileSync } from '../../../../machine/files/open-file.ts';
import { plainName, resolveRealPath } from '../../../../machine/files/real-path.ts';
import { tokenMark } from './app-tokens.ts';
import type { Redactor } from './redactor.ts';

export interface RuntimeValueSources {
  dataDir: string;
  companies?: AppFacts['companies'];
  readWakePrivateKey?: () => string | undefined;
}

type Kind = keyof typeof files;

interface Source {
  /** Of the file when it was last read. */
  stamp?: string;
  /** The most recent first. */
  values: string[];
}

/** Whatever opens a company, and is no `newToken`, which is known by its form. */
const files = { runtime: 'runtime.json', wake: 'wake.json', vault: 'runtime.key' };
const marks = { runtime: tokenMark, wake: '‹secret:wake-key›', vault: '‹secret:vault-key›' };
const kinds = ['runtime', 'wake', 'vault'] as const;
/** No caller's id holds a blank, so none can unmask a token by saving or deleting a secret of its name. */
const idPrefix = 'runtime: ';
const intervalMs = 1000;
const maxFileBytes = 65_536;
const keptValues = 3;
const linkedMs = 1000;

/** Whether the path leads to a file that opens a company, whichever it is. */
export function isKeyFile(path: string): boolean {
  return Object.values(files).includes(plainName(basename(resolveRealPath(path))).toLowerCase());
}

/** Keeps the tokens, wake keys and vault keys of this PC's companies masked, and follows them as their runtimes restart. */
export class RuntimeValues {
  readonly #watched = new Map<string, Source>();
  readonly #dbWake: Source = { values: [] };
  /** By value: its id in the redactor, and how many sources hold it. */
  readonly #learned: Record<Kind, Map<string, { id: string; refs: number }>> = {
    runtime: new Map(),
    wake: new Map(),
    vault: new Map(),
  };
  #checkedAt = Number.NEGATIVE_INFINITY;
  #serial = 0;
  #isWakeRead = false;
  #linked?: Promise<void>;

  constructor(
    private readonly redactor: Redactor,
    private readonly options: RuntimeValueSources & { now: () => number },
  ) {}

  /** The tokens that this runtime was started with. */
  learnOwn(tokens: readonly string[]): void {
    for (const [index, token] of tokens.entries()) {
      this.redactor.setMarked(`${idPrefix}own ${index}`, token, marks.runtime);
    }
  }

  /** Runs before every masking, so it looks at the files at most once a second. It never fails. */
  refresh(force = false): void {
    const now = this.options.now();
    const due = force || now < this.#checkedAt || now - this.#checkedAt >= intervalMs;
    if (due) {
      this.#checkedAt = now;
      const { near, linked } = this.#folders();
      for (const folder of near) for (const kind of kinds) attempt(() => this.#look(join(folder, files[kind]), kind));
      this.#linked ??= this.#lookBehindLinks(linked).finally(() => (this.#linked = undefined));
    }
    if (due || (this.#dbWake.values.length === 0 && !this.#isWakeRead)) {
      attempt(() => this.#learn(this.#dbWake, 'wake', this.options.readWakePrivateKey?.()));
      // A company may mask thousands of texts in a row, and nobody stores the key meanwhile.
      this.#isWakeRead = true;
      setImmediate(() => (this.#isWakeRead = false)).unref();
    }
  }

  /** Ends when the companies on other drives were read, or do not answer. */
  async linkedRead(): Promise<void> {
    if (this.#linked) await waitAtMost(linkedMs, this.#linked);
  }

  /** A company may lie behind a link, on a drive that takes long to answer or never does. */
  #folders(): { near: string[]; linked: string[] } {
    const { dataDir, companies } = this.options;
    if (!companies) return { near: [dataDir], linked: [] };
    const entries = (attempt(() => readdirSync(companies.dir, { withFileTypes: true })) ?? [])
      .filter(({ name }) => isCompanyId(name))
      .map((entry) => ({ entry, folder: join(companies.dir, entry.name) }));
    const folders = [
      dataDir,
      companies.first,
      ...entries.flatMap(({ entry, folder }) => (entry.isDirectory() ? folder : [])),
    ];
    const keys = folders.map((folder) => resolve(folder).toLowerCase());
    return {
      near: folders.filter((folder, index) => keys.indexOf(resolve(folder).toLowerCase()) === index),
      linked: entries.flatMap(({ entry, folder }) => (entry.isSymbolicLink() ? folder : [])),
    };
  }

  #look(file: string, kind: Kind): void {
    const status = statSync(file, { throwIfNoEntry: false });
    if (status && this.#isNew(file, status)) this.#take(file, kind, status, readFileSync(file, 'utf8'));
  }

  async #lookBehindLinks(folders: string[]): Promise<void> {
    for (const folder of folders) {
      for (const kind of kinds) {
        const file = join(folder, files[kind]);
        const status = await stat(file).catch(() => undefined);
        const text = status && this.#isNew(file, status) && (await readFile(file, 'utf8').catch(() => undefined));
        if (status && text) this.#take(file, kind, status, text);
      }
    }
  }

  #isNew(file: string, status: Stats): boolean {
    return status.isFile() && status.size <= maxFileBytes && stampOf(status) !== this.#watched.get(file)?.stamp;
  }

  #take(file: string, kind: Kind, status: Stats, text: string): void {
    const read = runtimeFileValue(text, kind);
    if (!read) return;
    const source = this.#watched.get(file) ?? { values: [] };
    this.#watched.set(file, Object.assign(source, { stamp: stampOf(status) }));
    this.#learn(source, kind, read.value);
  }

  #learn(source: Source, kind: Kind, value: string | undefined): void {
    if (!value || source.values[0] === value) return;
    if (!source.values.includes(value)) this.#hold(kind, value);
    source.values = [value, ...source.values.filter((earlier) => earlier !== value)];
    for (const dropped of source.values.splice(keptValues)) this.#release(kind, dropped);
  }

  #hold(kind: Kind, value: string): void {
    const held = this.#learned[kind].get(value) ?? { id: `${idPrefix}${++this.#serial}`, refs: 0 };
    this.#learned[kind].set(value, held);
    if (++held.refs === 1) this.redactor.setMarked(held.id, value, marks[kind]);
  }

  #release(kind: Kind, value: string): void {
    const held = this.#learned[kind].get(value);
    if (!held || --held.refs > 0) return;
    this.redactor.remove(held.id);
    this.#learned[kind].delete(value);
  }
}

function stampOf({ mtimeMs, ctimeMs, size }: Stats): string {
  return `${mtimeMs}:${ctimeMs}:${size}`;
}

/** Nothing at all for a text that is not JSON: the file may be half written. */
function runtimeFileValue(text: string, kind: Kind): { value?: string } | undefined {
  if (kind === 'vault') return { value: text.trim() };
  const json = tryParseJson(text);
  if (json === undefined) return undefined;
  if (!isPlainObject(json)) return {};
  const value = kind === 'runtime' ? json.token : isPlainObject(json.key) && json.key.pkcs8;
  return typeof value === 'string' ? { value } : {};
}
