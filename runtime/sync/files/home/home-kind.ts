import { join } from 'node:path';
import { dropUndefined } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { isStamp } from '../../../../common/stamps.ts';
import { hourMs, secondMs } from '../../../../common/time/durations.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { readJsonFile } from '../../../../machine/files/read-json-file.ts';
import { guarded, guardedAsync } from '../../../../machine/log/log.ts';
import { removeStale } from '../../../media/clean-up/remove-stale.ts';
import { readBytes } from '../../../media/store/file-pieces.ts';
import type { Services } from '../../../services.ts';
import { type FolderWatch, watchFolder } from '../../../storage/watcher/watch-folder.ts';
import type { Arrival, HowWritten, NewRecord, OutsideKind } from '../../kinds/sync-kind.ts';
import { otherHomes } from '../../moves/home-pcs.ts';
import { AskToTake } from '../mirror/ask-to-take.ts';
import { realDisk } from '../mirror/disk.ts';
import type { FileVersion } from '../mirror/file-version.ts';
import { identityOf } from '../mirror/folder-identity.ts';
import { Mirror } from '../mirror/mirror.ts';
import { MirrorEntries } from '../mirror/mirror-entries.ts';
import { mirrorHost } from '../mirror/mirror-host.ts';
import { isRemoval, stateOf, Telling, takeState } from '../mirror/mirrored-states.ts';
import type { MirroredTree } from '../mirror/mirrored-tree.ts';
import { takeNewFiles } from '../mirror/new-files.ts';
import { mirrorNamespaces } from '../mirror/renumber-edits.ts';
import { Soon } from '../mirror/soon.ts';
import { StandingFiles } from '../mirror/standing-files.ts';
import { bringIn } from '../pieces/bring-in.ts';
import { type PieceServer, registerPieceServer } from '../pieces/file-piece-servers.ts';
import { type HomeFolder, HomeHolder, type HomeHolderNeeds } from './home-holder.ts';
import { copyBesideProject, isProjectPath, partEnding } from './home-path.ts';
import { HomeWords } from './home-words.ts';

const filesMs = 500;
const agentsMs = 300;
const lookedAtMs = secondMs;
const homeNamespace = mirrorNamespaces.home;
const maxHomeFileBytes = 256 * mebibyte;

interface Opened {
  at: number;
  folder: HomeFolder;
  mirror: Mirror;
}

/** Keeps the folder in which an agent's turns start alike on all PCs on which it is at home. */
export class HomeProjectsKind implements OutsideKind {
  readonly isOutside = true;
  readonly name = 'home';
  readonly together = true;
  readonly #words: HomeWords;
  readonly #holder: HomeHolder;
  readonly #watches: HomeWatches;
  readonly #asks: AskToTake;
  readonly #opened = new Map<string, Opened>();
  /** What has changed, as "<agent>:<path>". */
  readonly #changes = new Soon<string>(filesMs, (keys) => this.#lookAtChanges(keys));
  readonly #agents = new Soon<string>(agentsMs, () => this.#lookAtAll());
  readonly #telling = new Telling(this, () => this.services.sync.records);

  /** `rootOf`: where a home project lies on this PC, if not under its own path. */
  constructor(
    private readonly services: HomeHolderNeeds & Pick<Services, 'bus' | 'sync' | 'devices'>,
    rootOf = (home: string) => home,
  ) {
    this.#asks = new AskToTake(services);
    this.#words = new HomeWords(services, (key) => this.#telling.changed(key));
    this.#watches = new HomeWatches(services, (agentId, path) => this.#changes.add([`${agentId}:${path}`]));
    const startOver = (agentId: string, isMoved: boolean) => {
      const entries = homeEntries(services, agentId);
      if (isMoved) entries.clear();
      else entries.startOver();
    };
    this.#holder = new HomeHolder(services, this.#words, startOver, rootOf);
  }

  compared(state: JsonObject): JsonObject {
    const { sha, vv, home, run } = state;
    return 'why' in state ? state : dropUndefined({ sha, vv, home, run });
  }

  removal(state: JsonObject): boolean {
    return isRemoval(state);
  }

  async keys(): Promise<string[]> {
    return [...new MirrorEntries(this.services.kv, homeNamespace).standing(), ...this.#words.own()];
  }

  async read(key: string): Promise<JsonObject | undefined> {
    return this.readNow(key);
  }

  async has(key: string): Promise<boolean> {
    const state = this.readNow(key);
    return state !== undefined && !isRemoval(state);
  }

  async write(key: string, state: JsonObject, arrival: Arrival): Promise<HowWritten> {
    const named = parseHomeKey(key);
    if (!named) throw new Error('not a home project file');
    const { agentId } = named;
    if ('pc' in named) {
      this.#words.hear(key, asText(state.why));
      return;
    }
    const { folder, mirror } = this.#open(agentId) ?? {};
    if (!folder || !mirror) throw new Error('the home project is not mirrored here yet');
    if (folder.home !== state.home) throw new Error('the home project is another folder here');
    try {
      const written = await takeState(mirror, named.path, state, arrival, folder.why !== '');
      if (mirror.tree.entries.get(named.path)?.waits && !folder.why) this.#ask(folder, mirror);
      return written;
    } catch (error) {
      this.#opened.delete(agentId);
      throw error;
    }
  }

  /** One folder at a time. */
  async writeNew(records: readonly NewRecord[], stored: (keys: readonly string[]) => void): Promise<void> {
    const agentOf = (key: string) => parseHomeKey(key)?.agentId;
    const agentId = agentOf(records[0]?.key ?? '');
    const { folder, mirror } = (agentId !== undefined && this.#open(agentId)) || {};
    if (!folder || !mirror || folder.why) return;
    const fit = records.filter(({ key, state }) => agentOf(key) === agentId && state.home === folder.home);
    await takeNewFiles(mirror, fit, (key) => key.slice(key.indexOf(':') + 1), stored);
  }

  /** Removals come as versions without content. */
  async drop(): Promise<void> {}

  emit(): void {}

  forget(key: string): void {
    if (this.readNow(key)?.sha === '') this.services.kv.delete(homeNamespace, key);
  }

  refresh(): Promise<void> {
    return this.#telling.whileRefreshing(() => this.#lookAtAll());
  }

  listen(): () => void {
    const { bus } = this.services;
    const look = () => {
      this.#opened.clear();
      this.#agents.add(['']);
    };
    const server = homeServer(this.services, this.#holder, () => this.#changes.now());
    const stops = [
      registerPieceServer(this.services, 'home', server),
      bus.on('agent.upserted', look),
      bus.on('agentCore.changed', look),
      bus.on('settings.updated', look),
      bus.on('ids.moved', look),
      // A PC may be for communication only from now on, or no longer.
      bus.on('numbers.changed', ({ list }) => list === 'devices' && look()),
      () => this.#changes.stop(),
      () => this.#agents.stop(),
      () => this.#asks.stop(),
      () => this.#watches.stop(),
    ];
    look();
    return () => {
      for (const stop of stops) stop();
    };
  }

  readNow(key: string): JsonObject | undefined {
    const named = parseHomeKey(key);
    if (!named) return undefined;
    if ('pc' in named) {
      const why = this.#words.of(key);
      return why === undefined ? undefined : { why };
    }
    const version = homeEntries(this.services, named.agentId).version(named.path);
    return version && { ...stateOf(version), home: this.#holder.homeOf(named.agentId) };
  }

  /** Many files come in at a time, and to look at a folder's rights takes longer than to place a file. */
  #open(agentId: string): Opened | undefined {
    const at = this.services.clock.now();
    const opened = this.#opened.get(agentId);
    if (opened && Math.abs(at - opened.at) < lookedAtMs) return opened;
    this.#opened.delete(agentId);
    const folder = this.#holder.look(agentId);
    this.#watches.follow(agentId, folder);
    if (!folder) return undefined;
    const next = { at, folder, mirror: this.#mirrorOf(folder) };
    this.#opened.set(agentId, next);
    return next;
  }

  #mirrorOf(folder: HomeFolder): Mirror {
    const { services } = this;
    const { agentId, root } = folder;
    const runsOpen = services.security.check({ agentId, runId: undefined, capability: 'commands' }) === 'open';
    const mayWrite = (path: string) =>
      services.security.check({ agentId, runId: undefined, capability: 'write', path: join(root, path) }) === 'open';
    return new Mirror(
      homeTree(services, folder, () => this.#watches.sharing(folder)),
      {
        ...mirrorHost(services),
        // Programs of connected apps may lie there.
        asksHere: (path) => !runsOpen && !mayWrite(path),
        pull: (rel, version, from) => {
          const request = { op: 'home', agentId, rel };
          return bringIn(services, version, { request, from, folder: root, ending: partEnding });
        },
        report: (path) => {
          const key = `${agentId}:${path}`;
          this.#telling.tell(key, this.readNow(key));
        },
        later: (paths) => this.#changes.add(paths.map((path) => `${agentId}:${path}`)),
      },
    );
  }

  async #lookAtAll(): Promise<void> {
    for (const { id } of this.services.agents.list({ includeArchived: true })) await this.#lookAt(id);
  }

  async #lookAtChanges(keys: readonly string[]): Promise<void> {
    const byAgent = new Map<string, string[]>();
    for (const key of keys) {
      const agentId = key.slice(0, key.indexOf(':'));
      byAgent.set(agentId, [...(byAgent.get(agentId) ?? []), key.slice(agentId.length + 1)]);
    }
    for (const [agentId, paths] of byAgent) await this.#lookAt(agentId, paths.includes('') ? undefined : paths);
  }

  async #lookAt(agentId: string, paths?: readonly string[]): Promise<void> {
    const look = async () => {
      const { folder, mirror } = this.#open(agentId) ?? {};
      if (!folder || !mirror || folder.why) return;
      if (!paths) await this.#removeOldParts(folder.root);
      await mirror.look(paths);
      this.#ask(folder, mirror);
    };
    await guardedAsync(this.services.log, 'home project not looked at', look, { agentId });
  }

  /** What is left of files whose coming in was cut off, and not gone on with. */
  async #removeOldParts(root: string): Promise<void> {
    const concerns = ({ name }: { name: string }) => name.endsWith(partEnding);
    await removeStale(root, { before: this.services.clock.now() - hourMs, concerns });
  }

  #ask({ agentId, root }: HomeFolder, mirror: Mirror): void {
    void this.#asks.ask({ id: agentId, capability: 'commands', mirror, shown: (path) => join(root, path) });
  }
}

function parseHomeKey(key: string): HomeKey | undefined {
  const [, agentId = '', path, pc] = /^([A-Za-z0-9_.-]{1,64})(?::(.+)|@(\d{1,9}))$/s.exec(key) ?? [];
  if (!/^[A-Za-z0-9_-]+$/.test(agentId) && !isStamp(agentId)) return undefined;
  return path === undefined ? { agentId, pc: Number(pc) } : { agentId, path };
}

/** Gives the files of a home project to the PCs on which its agent is at home. */
function homeServer(
  services: Pick<Services, 'paths' | 'kv' | 'pcs' | 'agents'>,
  holder: HomeHolder,
  now: PieceServer['now'],
): PieceServer {
  return {
    now,
    async piece({ agentId, rel, offset }, caller) {
      const id = asText(agentId);
      if (!otherHomes(services, id).includes(caller)) {
        const text = 'A home project travels only between the devices its agent is at home on.';
        throw new OstrelError('forbidden', text);
      }
      const folder = holder.current(id);
      if (!folder) return undefined;
      const files = new StandingFiles(homeTree(services, folder));
      const path = asText(rel);
      return typeof files.at(path) === 'object' ? readBytes(files.full(path), Number(offset)) : undefined;
    },
  };
}

/** One watch for each mirrored folder, however many agents share it. */
class HomeWatches {
  readonly #folders = new Map<string, Watched>();

  constructor(
    private readonly services: Pick<Services, 'log'>,
    private readonly changed: (agentId: string, path: string) => void,
  ) {}

  /** Without a folder, nothing of the agent is watched. */
  follow(agentId: string, folder?: HomeFolder): void {
    const key = folder && !folder.why ? `${folder.key} ${folder.id}` : undefined;
    for (const [other, { agents, watch }] of this.#folders) {
      if (other === key || !agents.delete(agentId) || agents.size > 0) continue;
      watch?.close();
      this.#folders.delete(other);
    }
    if (!folder || key === undefined) return;
    const watched = this.#folders.get(key) ?? { root: folder.root, agents: new Set() };
    watched.agents.add(agentId);
    watched.watch ??= this.#watch(watched);
    this.#folders.set(key, watched);
  }

  sharing(folder: HomeFolder): string[] {
    const { agents = [] } = this.#folders.get(`${folder.key} ${folder.id}`) ?? {};
    return [...agents].filter((agentId) => agentId !== folder.agentId);
  }

  stop(): void {
    for (const { watch } of this.#folders.values()) watch?.close();
    this.#folders.clear();
  }

  #watch(watched: Watched): FolderWatch | undefined {
    const tell = (path = '') => {
      const rel = path.replaceAll('\\', '/');
      if (rel === '' || isProjectPath(rel)) for (const agentId of watched.agents) this.changed(agentId, rel);
    };
    const listener = {
      notice: tell,
      skips: (path: string) => !isProjectPath(path),
      error: () => {
        watched.watch?.close();
        watched.watch = undefined;
        tell();
      },
    };
    const open = () => watchFolder(watched.root, true, listener);
    return guarded(this.services.log, 'home project not watched', open, { root: watched.root });
  }
}

/** The record of a file in an agent's home project, or of what a PC says about not mirroring it. */
type HomeKey = { agentId: string } & ({ path: string } | { pc: number });

interface Watched {
  root: string;
  agents: Set<string>;
  watch?: FolderWatch;
}

function homeEntries({ kv }: Pick<Services, 'kv'>, agentId: string): MirrorEntries {
  return new MirrorEntries(kv, homeNamespace, `${agentId}:`);
}

/** `sharing`: other agents whose home project is the same folder. They tell of one version, not of several. */
function homeTree(
  services: Pick<Services, 'kv' | 'paths'>,
  { agentId, root, id, key }: HomeFolder,
  sharing: () => readonly string[] = () => [],
): MirroredTree {
  let agreed: ReturnType<typeof agreedFiles> | undefined;
  return {
    disk: realDisk,
    entries: homeEntries(services, agentId),
    starts: [''],
    maxBytes: maxHomeFileBytes,
    mode: 0o666 & ~process.umask(),
    carries: isProjectPath,
    copyPath: copyBesideProject,
    agreed(path) {
      agreed ??= agreedFiles(services.paths.data, key, id);
      return agreed(path);
    },
    root() {
      if (identityOf(root) !== id) throw new Error('the project folder is not the one it was');
      return root;
    },
    twin(path, sha): FileVersion | undefined {
      for (const other of sharing()) {
        const { here, waits } = homeEntries(services, other).get(path) ?? {};
        if (!waits && here?.sha === sha) return here;
      }
      return undefined;
    },
  };
}

/** The contents on which PCs had agreed before they mirrored a project folder: by path, their SHA-256. Seldom there. */
function agreedFiles(data: string, key: string, identity: string): (path: string) => ReadonlySet<string> | undefined {
  const file = join(data, 'share', `project-${sha256Hex(key).slice(0, 24)}.json`);
  const { id, agreed } = asObject(readJsonFile(file));
  const byPath = new Map<string, Set<string>>();
  // It knows the folder by its place on the disk alone.
  if (typeof id !== 'string' || !identity.startsWith(`${id}:`) || !isPlainObject(agreed)) return () => undefined;
  for (const [path, sha] of Object.values(agreed).flatMap((each) => Object.entries(asObject(each)))) {
    if (typeof sha === 'string' && sha) byPath.set(path, (byPath.get(path) ?? new Set()).add(sha));
  }
  return (path) => byPath.get(path);
}
