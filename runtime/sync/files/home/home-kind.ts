import { join } from 'node:path';
import { dropUndefined } from '../../../../common/columns.ts';
import { asText, type JsonObject } from '../../../../common/json.ts';
import { hourMs, secondMs } from '../../../../common/time/durations.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { removeStale } from '../../../media/clean-up/remove-stale.ts';
import type { Services } from '../../../services.ts';
import type { Arrival, NewRecord, OutsideKind, Written } from '../../kinds/sync-kind.ts';
import { AskToTake } from '../mirror/ask-to-take.ts';
import { Mirror } from '../mirror/mirror.ts';
import { MirrorEntries } from '../mirror/mirror-entries.ts';
import { mirrorHost } from '../mirror/mirror-host.ts';
import { isRemoval, stateOf, Telling, takeState } from '../mirror/mirrored-states.ts';
import { takeNewFiles } from '../mirror/new-files.ts';
import { Soon } from '../mirror/soon.ts';
import { bringIn } from '../pieces/bring-in.ts';
import { registerPieceServer } from '../pieces/file-piece-servers.ts';
import type { HomeHolderNeeds } from './home-holder.ts';
import { type HomeFolder, HomeHolder } from './home-holder.ts';
import { parseHomeKey } from './home-key.ts';
import { partEnding } from './home-path.ts';
import { homeServer } from './home-server.ts';
import { homeEntries, homeNamespace, homeTree } from './home-tree.ts';
import { HomeWatches } from './home-watches.ts';
import { HomeWords } from './home-words.ts';

const filesMs = 500;
const agentsMs = 300;
const lookedAtMs = secondMs;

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

  async write(key: string, state: JsonObject, arrival: Arrival): Promise<Written> {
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
