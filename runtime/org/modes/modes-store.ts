import { readdirSync, realpathSync, rmSync, statSync } from 'node:fs';
import { basename, join, sep } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { generalModeKey, type ListedMode, type Mode, type ModeFields } from '../../../common/records/mode.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { pathKey } from '../../../machine/files/path-keys.ts';
import { fileSig } from '../../../machine/files/read-text-file.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { lastGood } from '../../storage/text-files/last-good.ts';
import { OpenFile } from '../../storage/text-files/open-file.ts';
import { isRejectedFile } from '../../storage/text-files/rejected-file.ts';
import { keepValues } from '../../tools/pipeline/keep-values.ts';
import { checkMode, type ModeInput, readModeFileKey } from './check-mode.ts';
import { modeFileText, shippedMode, userMode } from './mode-file.ts';

interface Loaded {
  modes: Map<string, Mode>;
  /** The company's own, by key. */
  userFiles: Map<string, UserFile>;
}

interface UserFile {
  path: string;
  /** Why it cannot be used. The mode stays as the file last gave it. */
  problem?: string;
}

const cacheMs = 3000;

const builtinGeneral: Mode = {
  key: generalModeKey,
  name: 'General',
  description: 'Everyday work: answering, planning, organizing and delegating.',
  skills: [],
  tools: ['*'],
  category: 'chat',
  instructions: '',
  source: 'builtin',
};

/** The shipped modes and the company's own, which may stand in for them. Edits by hand show within seconds. */
export class ModesStore {
  readonly #userFolder: string | undefined;
  readonly #copies = new Map<string, OpenFile<string>>();
  #cache?: { at: number; signature: string; loaded: Loaded };

  constructor(private readonly services: Services) {
    this.#userFolder = companyModesFolder(services.paths, services.log);
  }

  /** Tells the pages of a mode that was written by hand or came from another PC. */
  start(): void {
    const { rootWatcher, bus } = this.services;
    if (!this.#userFolder) return;
    rootWatcher.register(dataEntries.modes, ({ parts = [] }) => {
      this.invalidate();
      bus.emit('modes.changed', { key: (parts.at(-1) ?? '').replace(/\.md$/i, '') });
    });
  }

  /** "general" first, then by key. */
  list(): Mode[] {
    const sortKey = ({ key }: Mode) => (key === generalModeKey ? '' : key);
    return [...this.#load().modes.values()].sort((a, b) => (sortKey(a) < sortKey(b) ? -1 : 1));
  }

  /** For whoever looks after the modes' files: also those that never could be used. */
  listFiles(): ListedMode[] {
    const modes = this.list();
    const { userFiles } = this.#load();
    const unused = [...userFiles.keys()].filter((key) => !modes.some((mode) => mode.key === key));
    const entries = unused.map((key): Mode => ({ ...builtinGeneral, key, name: key, description: '', source: 'user' }));
    return [...modes, ...entries].map((mode) => {
      const { path, problem } = userFiles.get(mode.key) ?? {};
      return dropUndefined({ ...mode, file: path && basename(path), problem });
    });
  }

  /** An agent whose mode is gone works in the general one. */
  get(key: string): Mode {
    const { modes } = this.#load();
    return modes.get(key) ?? modes.get(generalModeKey) ?? builtinGeneral;
  }

  /** Here no other mode stands in for a missing one: whoever named it hears which there are. */
  require(key: string): Mode {
    const mode = this.get(key);
    if (mode.key !== key) throw modeNotFound(key, this.list());
    return mode;
  }

  /** Fields that are left out keep the values of the mode `from`, else of the mode with this key. */
  save(input: ModeInput & { key: string; from?: string }): { mode: Mode; unknownSkills: string[] } {
    if (!this.#userFolder) {
      throw new OstrelError(
        'unavailable',
        'This runtime keeps no modes of its own (no data folder outside the workspace).',
      );
    }
    const key = readModeFileKey(input.key, 'key');
    const from = input.from === undefined ? undefined : readModeFileKey(input.from, 'from');
    const { modes, userFiles } = this.#reload();
    if (from && !modes.has(from)) throw modeNotFound(from);
    const checked = checkMode(key, input, modes.get(from ?? key));
    const old = modes.get(key)?.instructions ?? '';
    const instructions = keepValues(this.services, old, checked.instructions, `the mode ${key}`).text;
    const text = modeFileText({ ...checked, instructions });
    // Nothing is written that the next start would skip.
    userMode(key, text);
    const { path = join(this.#userFolder, `${key}.md`) } = userFiles.get(key) ?? {};
    const copy = this.#copyOf(path);
    copy.write(text, () => copy.keepUnusable());

    const mode = this.#reload().modes.get(key);
    if (mode?.source !== 'user') throw new OstrelError('internal', 'The mode was written but could not be read back.');
    this.services.bus.emit('modes.changed', { key });
    return { mode, unknownSkills: this.#notInstalled(mode.skills) };
  }

  /** `restored`: a shipped mode of that key stands again. */
  remove(givenKey: string): { restored: boolean } {
    const key = readModeFileKey(givenKey, 'key');
    const { modes, userFiles } = this.#reload();
    const file = userFiles.get(key);
    if (!file && !modes.has(key)) throw modeNotFound(key);
    if (!file) throw new OstrelError('forbidden', `'${key}' is a built-in mode and cannot be deleted.`);
    rmSync(file.path);
    this.services.rootWatcher.wrote(file.path);
    const restored = this.#reload().modes.get(key)?.source === 'builtin';
    this.services.bus.emit('modes.changed', { key });
    return { restored };
  }

  roots(): ModeRoot[] {
    const shipped: ModeRoot = { folder: join(this.services.paths.resources, 'modes'), source: 'builtin' };
    return this.#userFolder ? [shipped, { folder: this.#userFolder, source: 'user' }] : [shipped];
  }

  /** The next read takes every file anew. */
  invalidate(): void {
    this.#cache = undefined;
  }

  #notInstalled(names: string[]): string[] {
    const installed = this.services.skills.visible();
    return names.filter((name) => !installed.has(name));
  }

  #reload(): Loaded {
    this.invalidate();
    return this.#load();
  }

  #load(): Loaded {
    const at = this.services.clock.now();
    if (this.#cache && Math.abs(at - this.#cache.at) < cacheMs) return this.#cache.loaded;
    const files = this.roots().flatMap(listModeFiles);
    const signature = files.map(({ path, sig }) => `${path}@${sig}`).join('|');
    const loaded = signature === this.#cache?.signature ? this.#cache.loaded : this.#read(files);
    this.#cache = { at, signature, loaded };
    return loaded;
  }

  #read(files: ModeFile[]): Loaded {
    const modes = new Map([[generalModeKey, builtinGeneral]]);
    const userFiles = new Map<string, UserFile>();
    for (const file of files) {
      const { path, key, source } = file;
      const { mode, problem } = source === 'user' ? this.#readOwn(file) : readShipped(file);
      if (problem) this.services.log.warn('mode file skipped', { file: path, source, error: problem });
      if (source === 'user') userFiles.set(mode?.key ?? key.toLowerCase(), { path, problem });
      if (!mode) continue;
      const overrides = source === 'user' && modes.get(mode.key)?.source === 'builtin';
      modes.set(mode.key, { ...mode, source, ...(overrides && { overrides }) });
    }
    this.#forgetCopies(files);
    return { modes, userFiles };
  }

  /** A mistake in the file takes neither the rules nor the limits from the agents that work in its mode. */
  #readOwn({ path, key }: ModeFile): ReadMode {
    const { value, problem } = this.#copyOf(path).read();
    return { mode: value ? userMode(key, value) : undefined, problem };
  }

  #copyOf(path: string): OpenFile<string> {
    const name = basename(path);
    const label = `${dataEntries.modes}/${name}`;
    const copy =
      this.#copies.get(path) ??
      new OpenFile<string>({
        file: realPath(path),
        label,
        limits: { maxBytes: mebibyte },
        empty: '',
        parse(text) {
          try {
            userMode(keyOfFile(name), text);
            return { value: text };
          } catch (error) {
            return { problem: errorText(error) };
          }
        },
        writes: this.services.rootWatcher,
        memory: lastGood(this.services, label),
      });
    this.#copies.set(path, copy);
    return copy;
  }

  /** With its file, a mode is gone for good. */
  #forgetCopies(files: ModeFile[]): void {
    for (const [path, copy] of this.#copies) {
      if (files.some((file) => file.path === path)) continue;
      copy.read();
      this.#copies.delete(path);
    }
  }
}

interface ReadMode {
  mode?: ModeFields;
  problem?: string;
}

function readShipped({ path, key }: ModeFile): ReadMode {
  try {
    return { mode: shippedMode(key, readFileSync(path, 'utf8')) };
  } catch (error) {
    return { problem: errorText(error) };
  }
}

function modeNotFound(key: string, known: readonly Mode[] = []): OstrelError {
  const others = known.length > 0 ? ` Modes: ${known.map((mode) => mode.key).join(', ')}.` : '';
  return new OstrelError('not_found', `Mode '${key}' not found.${others}`);
}

interface ModeRoot {
  folder: string;
  source: Mode['source'];
}

interface ModeFile {
  path: string;
  /** The file name without its extension. */
  key: string;
  source: Mode['source'];
  sig: string;
}

/** Agents write freely in the workspace; modes kept there would let them give themselves other rules and tools. */
function companyModesFolder(paths: DataPaths, log: Log): string | undefined {
  const folder = join(realPath(paths.data), dataEntries.modes);
  if (!pathKey(join(folder, sep)).startsWith(pathKey(join(realPath(paths.workspace), sep)))) return folder;
  log.warn('user modes are off: the data folder lies inside the workspace', { folder });
  return undefined;
}

function realPath(path: string): string {
  return attempt(() => realpathSync(path)) ?? path;
}

/** In the order of their names; none when the folder cannot be read. */
function listModeFiles({ folder, source }: ModeRoot): ModeFile[] {
  try {
    const names = readdirSync(folder).filter((name) => /^[^_].*\.md$/i.test(name) && !isRejectedFile(name));
    return names.sort().flatMap((name) => {
      const path = join(folder, name);
      const status = statSync(path, { throwIfNoEntry: false });
      return status ? { path, key: keyOfFile(name), source, sig: fileSig(status) } : [];
    });
  } catch {
    return [];
  }
}

function keyOfFile(name: string): string {
  return name.slice(0, -'.md'.length);
}
