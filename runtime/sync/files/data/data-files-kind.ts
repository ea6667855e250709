import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { parseSecurityTextPath } from '../../../../common/security/security-topics.ts';
import {
  joinTexts,
  type Line,
  type MarkedText,
  markedText,
  marksAfterEdit,
  marksOf,
  textOfLines,
} from '../../../../common/text/joined-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { noteLeftFile } from '../../../devices/company/opened-ways.ts';
import { readBytes } from '../../../media/store/file-pieces.ts';
import { memoryFolderName } from '../../../memory/folder/memory-folder.ts';
import { AgentTexts, textOfFile, textsIn } from '../../../prompts/agent-core/others-text.ts';
import { readSecurityFile, usableText } from '../../../security/texts/text-files.ts';
import type { Services } from '../../../services.ts';
import { agentFiles } from '../../../storage/agent-folder.ts';
import { connectorSections } from '../../../storage/connectors/connector-files.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { type FolderWatch, watchFolder } from '../../../storage/watcher/watch-folder.ts';
import type { Arrival, HowWritten, NewRecord, OutsideKind } from '../../kinds/sync-kind.ts';
import { AskToTake } from '../mirror/ask-to-take.ts';
import { type Disk, realDisk } from '../mirror/disk.ts';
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
import { bringIn } from '../pieces/bring-in.ts';
import { type PieceServer, registerPieceServer } from '../pieces/file-piece-servers.ts';
import {
  copyBesideData,
  isObeyed,
  isSharedPath,
  isSkillPath,
  placeOfShared,
  sharedTops,
  skillTops,
} from './data-path.ts';
import { tellOfClashInFile } from './tell-of-clash.ts';

/** Each PC begins with a file that names no apps. */
const emptyLists = new Set(
  Object.values(connectorSections).map((section) => sha256Hex(`${JSON.stringify({ [section]: {} }, null, 2)}\n`)),
);

const { prompts, modes, agents, security } = dataEntries;

type Needs = Pick<
  Services,
  | 'clock'
  | 'log'
  | 'paths'
  | 'kv'
  | 'bus'
  | 'rootWatcher'
  | 'numbers'
  | 'pcs'
  | 'sync'
  | 'security'
  | 'securityTexts'
  | 'knowledge'
  | 'skills'
  | 'agentCore'
  | 'apps'
  | 'devices'
  | 'agents'
  | 'notifications'
>;

const prefix = 'data:';
const batchMs = secondMs;
const workspaceNamespace = 'sync.workspace';

/** Keeps files of the data folder alike on the person's PCs: agents' texts, memory, prompts, skills, the app's look. */
export class DataFilesKind implements OutsideKind {
  readonly isOutside = true;
  readonly name = 'file';
  /** Other versions know a removal by the missing state. */
  readonly buries = true;
  readonly together = true;
  readonly removal = isRemoval;
  readonly #mirror: Mirror;
  readonly #asks: AskToTake;
  readonly #looks = new Soon<string>(batchMs, (paths) => this.#look(paths));
  readonly #newSkills = new Soon<string>(batchMs, async () => this.#tellOfSkills());
  readonly #telling = new Telling(this, () => this.services.sync.records);

  constructor(private readonly services: Needs) {
    this.#asks = new AskToTake(services);
    this.#mirror = new Mirror(dataTree(services), {
      ...mirrorHost(services),
      asksHere: (path) => this.#asksHere(path),
      pull: (path, version, from) => this.#pull(path, version, from),
      arrives: (path, part) => {
        if (!parseSecurityTextPath(path)) return;
        services.securityTexts.acceptSynced(path, part ? usableText(readSecurityFile(part)) : null);
      },
      arrived: (path) => {
        noteLeftFile(services, path);
        if (isSkillPath(path)) this.#newSkills.add(['']);
        const [top, ...rest] = path.split('/');
        if (top === memoryFolderName) services.knowledge.cameIn(rest.join('/'));
        if (top === dataEntries.agents && rest[1] === agentFiles.system) services.agentCore.cameIn(rest[0] ?? '');
        if (path.startsWith(`${dataEntries.connectors}/`)) {
          guarded(services.log, 'apps of another PC not taken up', () => services.apps.takeArrived());
        }
      },
      report: (path) => this.#telling.tell(prefix + path, this.#state(path)),
      later: (paths) => this.#looks.add(paths),
      clashed: (path, clash) => tellOfClashInFile(services, path, clash),
    });
  }

  /** A file that was only touched is no other one. */
  compared({ sha, size, vv, run }: JsonObject): JsonObject {
    return dropUndefined({ sha, size, vv, run });
  }

  async keys(): Promise<string[]> {
    return this.#mirror.tree.entries.standing().map((path) => prefix + path);
  }

  async read(key: string): Promise<JsonObject | undefined> {
    return this.readNow(key);
  }

  readNow(key: string): JsonObject | undefined {
    return this.#state(pathOf(key));
  }

  async has(key: string): Promise<boolean> {
    return Boolean(this.#state(pathOf(key))?.sha);
  }

  async write(key: string, state: JsonObject, arrival: Arrival): Promise<HowWritten> {
    const written = await takeState(this.#mirror, pathOf(key), state, arrival);
    if (this.#mirror.tree.entries.get(pathOf(key))?.waits) this.#ask();
    return written;
  }

  writeNew(records: readonly NewRecord[], stored: (keys: readonly string[]) => void): Promise<void> {
    return takeNewFiles(this.#mirror, records, pathOf, stored);
  }

  async drop(key: string, arrival: Arrival): Promise<void> {
    await this.write(key, { sha: '' }, arrival);
  }

  emit(): void {}

  forget(key: string): void {
    const { entries } = this.#mirror.tree;
    if (entries.version(pathOf(key))?.sha === '') entries.delete(pathOf(key));
  }

  async refresh(): Promise<void> {
    await this.#telling.whileRefreshing(() => this.#look());
    this.#ask();
  }

  listen(): () => void {
    const stops = [
      registerPieceServer(this.services, 'get', this.#server),
      watchDataFiles(this.services, (paths) => this.#looks.add(paths)),
      () => this.#looks.stop(),
      () => this.#newSkills.stop(),
      () => this.#asks.stop(),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  readonly #server: PieceServer = {
    piece: async ({ rel, offset }) => {
      const path = typeof rel === 'string' ? rel : '';
      return typeof this.#mirror.files.at(path) === 'object'
        ? readBytes(this.#mirror.files.full(path), Number(offset))
        : undefined;
    },
    now: () => this.#looks.now(),
  };

  /** A workspace on a disk that is not there, or on another one now, has lost no skills. */
  async #look(paths?: readonly string[]): Promise<void> {
    const { kv, paths: places, clock } = this.services;
    const id = identityOf(places.workspace);
    const before = kv.get(workspaceNamespace, 'id');
    if (id && before !== id) {
      if (before !== undefined) for (const top of skillTops) this.#mirror.tree.entries.startOver(top);
      kv.set(workspaceNamespace, 'id', id, clock.now());
    }
    await this.#mirror.look(paths);
  }

  #state(path: string): JsonObject | undefined {
    const version = this.#mirror.tree.entries.version(path);
    return version && stateOf(version);
  }

  #asksHere(path: string): boolean {
    const step = { agentId: '', runId: undefined, capability: 'setup' } as const;
    return isObeyed(path) && this.services.security.check(step) !== 'open';
  }

  #ask(): void {
    void this.#asks.ask({ id: 'data', capability: 'setup', mirror: this.#mirror });
  }

  /** Into a folder that no agent may write to, or one could change what comes in. */
  #pull(rel: string, version: FileVersion, from?: string): Promise<string> {
    const folder = join(this.services.paths.blobs, 'tmp');
    return bringIn(this.services, version, { request: { op: 'get', rel }, from, folder, ending: '.part' });
  }

  #tellOfSkills(): void {
    this.services.skills.invalidate();
    this.services.bus.emit('skills.changed', {});
  }
}

/** Says which shared files may have changed. */
function watchDataFiles(
  services: Pick<Services, 'log' | 'paths' | 'bus' | 'rootWatcher'>,
  changed: (paths: string[]) => void,
): () => void {
  const { rootWatcher, bus, paths, log } = services;
  const hear = (path: string) => isSharedPath(path) && changed([path]);
  let skills: FolderWatch | undefined;
  const watchSkills = () => {
    if (skills) return;
    const listener = {
      notice: (path = '') => hear(['skills', ...path.split(/[\\/]/).filter(Boolean)].join('/')),
      error() {
        skills?.close();
        skills = undefined;
      },
    };
    skills = guarded(undefined, '', () => watchFolder(join(paths.workspace, 'skills'), true, listener));
  };
  watchSkills();
  // Whoever puts the first skill there by hand makes that folder, too.
  const workspace = guarded(undefined, '', () =>
    watchFolder(paths.workspace, false, {
      notice(path) {
        if (skills || (path !== undefined && path !== 'skills')) return;
        watchSkills();
        if (skills) changed(['skills']);
      },
      error() {},
    }),
  );
  const stops = [
    rootWatcher.tap((entry, parts = []) => {
      const path = [entry, ...parts].join('/');
      if (entry === 'connectors' && parts.length === 0) changed(['connectors/mcp.json', 'connectors/mail.json']);
      else hear(path);
    }),
    bus.on('skills.changed', () => {
      watchSkills();
      changed([...skillTops]);
    }),
    bus.on('modes.changed', () => changed(['modes'])),
    () => skills?.close(),
    () => workspace?.close(),
  ];
  log.debug('shared files watched');
  return () => {
    for (const stop of stops) stop();
  };
}

function pathOf(key: string): string {
  return key.startsWith(prefix) ? key.slice(prefix.length) : '';
}

function dataTree(
  { kv, paths, securityTexts }: Pick<Services, 'kv' | 'paths' | 'securityTexts'>,
  disk: Disk = realDisk,
): MirroredTree {
  const root = (path: string) => {
    if (!isSkillPath(path)) return paths.data;
    if (!existsSync(paths.workspace)) throw new Error('the workspace is not there');
    return paths.workspace;
  };
  return {
    disk,
    root,
    placeOf: placeOfShared,
    entries: new MirrorEntries(kv, mirrorNamespaces.file),
    starts: sharedTops,
    maxBytes: Number.MAX_SAFE_INTEGER,
    mode: 0o600,
    carries: isSharedPath,
    copyPath: copyBesideData,
    joins: joinOf,
    // Their owners watch them.
    keepsFolder: (path) => !path.includes('/') || /^agent(s|-skills)\/[^/]+$/.test(path),
    isBare: (path, sha) => path.startsWith(`${dataEntries.connectors}/`) && emptyLists.has(sha),
    /** Whoever may not change a security text can still write into its file. */
    isMeant: (path) =>
      !parseSecurityTextPath(path) ||
      securityTexts.isAccepted(path, usableText(readSecurityFile(join(root(path), path)))),
  };
}

/**
 * What a person writes for agents to go by, on one page wherever they sit: there nobody would find a version that lay beside it. A
 * note is a thing of its own, and stays.
 */
function joinOf(path: string): ((a: MarkedText, b: MarkedText) => MarkedText) | undefined {
  const [top = '', , file = ''] = path.split('/');
  if (!path.endsWith('.md') || path.includes('.rejected')) return undefined;
  if (top === agents && file === agentFiles.system) return joinInstructions;
  const isOwnText = top === agents && (file === agentFiles.human || file === agentFiles.skills);
  if (top === modes || isSkillPath(path) || isOwnText) return (a, b) => joinTexts(a, b, withEachFieldOnce);
  return top === prompts || top === security ? joinTexts : undefined;
}

/** What the owner told the agent alone stays out of what others are told, whichever PC it was written on. */
function joinInstructions(a: MarkedText, b: MarkedText): MarkedText {
  const [ours, theirs] = [partsOf(a), partsOf(b)];
  const own = joinTexts(ours.own, theirs.own);
  const others = textOfLines(joinTexts(ours.others, theirs.others)).trimEnd();
  const isKept = ours.isKept || theirs.isKept;
  const text = `${textOfFile(new AgentTexts(textOfLines(own).trimEnd(), others, isKept))}\n`;
  // What others are told has its marks from the lines above.
  return { ...markedText(text, marksAfterEdit(marksOf(own), text, 'others', 0)), clash: own.clash };
}

function partsOf(file: MarkedText): { own: MarkedText; others: MarkedText; isKept: boolean } {
  const texts = textsIn(textOfLines(file));
  const own = markedText(texts.forOwnerAlone().trimEnd(), marksOf(file));
  return { own, others: markedText(texts.others.trimEnd(), marksOf(own)), isKept: texts.isKept };
}

/** At the head of a skill or mode stand its fields, of which the later change counts. */
function withEachFieldOnce(lines: readonly Line[]): readonly Line[] {
  const end = lines[0]?.text === '---' ? lines.findIndex(({ text }, at) => at > 0 && text === '---') : -1;
  const latest = new Map<string, Line>();
  const fieldOf = ({ text }: Line) => /^\s*[\w-]+:/.exec(text)?.[0];
  for (const line of lines.slice(0, Math.max(0, end))) {
    const [field, known] = [fieldOf(line) ?? '', latest.get(fieldOf(line) ?? '')];
    if (!known || line.at >= known.at) latest.set(field, line);
  }
  return lines.filter((line, at) => at >= end || !fieldOf(line) || latest.get(fieldOf(line) ?? '') === line);
}
