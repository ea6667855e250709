import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { clamp } from '../../../common/clamp.ts';
import { throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import {
  type KnowledgeItem,
  type KnowledgeKind,
  type KnowledgeScope,
  knowledgeKinds,
} from '../../../common/records/knowledge.ts';
import { plainSource } from '../../../common/records/note-marks.ts';
import { savedText } from '../../../common/time/time-texts.ts';
import type { Services } from '../../services.ts';
import { folderFor, isHiddenName, isNotePath, noteId } from '../../storage/memory-paths.ts';
import { personZone } from '../../storage/person-zone.ts';
import type { DataFolderWatcher } from '../../storage/watcher/data-folder-watcher.ts';
import type { FilePart, FolderView } from '../folder/browse-folder.ts';
import { listNotes, listNotesSync, newestItemFirst } from '../folder/list-notes.ts';
import { MemoryFolder, memoryFolderName } from '../folder/memory-folder.ts';
import type { MemoryNote } from '../folder/note-file.ts';
import type { NoteTimes } from '../folder/note-files.ts';
import { itemNote, noteItem } from '../folder/note-item.ts';
import { sealed } from '../folder/note-seal.ts';
import { normalizeScopeId, pinnedFolder, pinnedPath, safeSegment, scopeFolder, topFolderOf } from '../folder/scopes.ts';
import { isOldNote } from '../folder/seal-old-notes.ts';
import {
  type KnowledgeHit,
  type KnowledgeQuery,
  noteMatches,
  searchFolders,
  spaceOfAgent,
} from '../search/knowledge-query.ts';
import { MemoryHits } from '../search/memory-hits.ts';
import { MemorySync } from '../search/memory-sync.ts';
import type { NoteSource } from '../words/said-by.ts';
import { announceItem, announceRemoved } from './announce.ts';
import { buildItem, type NewKnowledge, titleAndBody } from './build-item.ts';
import { correctRow, type KnowledgeChange, requireCurrentRow, requireRow } from './change-rows.ts';
import {
  deleteKnowledgeRows,
  expireRow,
  knowledgeRow,
  pathOfOldId,
  pinRow,
  rowItem,
  rowsSuperseding,
  versionChain,
  versionLine,
} from './knowledge-rows.ts';
import { nextNoteEnd } from './note-end.ts';
import { type MemoryWrite, type MemoryWritten, NoteStore } from './note-store.ts';

const maxHits = 255;
const maxListed = 500;
const maxPinned = 200;

/** Whoever keeps words says whose they are and who may hear them, and whether they were told to a model at home. */
interface NewNote extends NewKnowledge {
  source: KnowledgeItem['source'] & { ref: NoteSource };
  toldAtHome: boolean;
}

/** What agents and the person know. A note's current version lives only in its file; older ones are rows. */
export class KnowledgeService {
  readonly memory: MemoryFolder;
  readonly #hits: MemoryHits;
  readonly #sync: MemorySync;
  readonly #notes: NoteStore;
  readonly #redact = (text: string) => this.services.secrets.redact(text);

  constructor(private readonly services: Services) {
    const root = join(services.paths.data, memoryFolderName);
    this.memory = new MemoryFolder(root, services.rootWatcher, (seal) => isOldNote(services, seal));
    this.#hits = new MemoryHits(this.memory, services);
    this.#sync = new MemorySync(this.memory, this.#hits, (old) => this.#notes.keepOld(old), services);
    this.#notes = new NoteStore(this.memory, this.#sync, services);
  }

  get memoryRoot(): string {
    return this.memory.root;
  }

  startMemory(watcher: DataFolderWatcher): Promise<void> {
    return this.#sync.start(watcher);
  }

  /** At once, as a file comes in from another of the owner's PCs. */
  cameIn(path: string): void {
    this.#sync.seenTo(path);
  }

  stopMemory(): void {
    this.#sync.stop();
  }

  /** With the `times` of `noteTimes`, no file is looked at for its own: for a look at many folders. */
  memoryBrowse(folder = '', part?: FilePart, times?: NoteTimes): FolderView {
    const path = this.memory.rel(folder);
    this.#notes.describeTop();
    return this.memory.browse(path, this.#redact, part, times);
  }

  noteTimes(): Promise<NoteTimes> {
    return this.#hits.times();
  }

  memoryRead(path: string): Omit<MemoryNote, 'by' | 'confidence' | 'untrusted' | 'extra'> | undefined {
    const note = this.memory.read(this.memory.fileRel(path));
    if (!note) return undefined;
    const { by, confidence, untrusted, extra, ...shown } = note;
    return shown;
  }

  memoryWrite(input: MemoryWrite): MemoryWritten {
    return this.#notes.write(input);
  }

  memoryForget(given: string): { removed: boolean } {
    const path = this.memory.fileRel(given);
    const status = this.memory.status(path);
    if ((status ?? this.memory.status(path.slice(0, -'.md'.length)))?.isDirectory()) {
      throwBadRequest('This is a folder. Forget its files one by one, or delete the folder itself.');
    }
    if (status) announceRemoved(this.services, this.#notes.removeFile(path));
    return { removed: status !== undefined };
  }

  async search(query: KnowledgeQuery): Promise<KnowledgeHit[]> {
    const { db, clock } = this.services;
    const [now, zone, text] = [clock.now(), personZone(this.services), query.text.trim()];
    const limit = clamp(query.limit ?? 10, 1, maxHits);
    const folders = searchFolders(db, query);
    if (text) return this.#hits.hits(query, text, folders, limit, now, zone);
    // "company/../agents" would list what the same folder does not search.
    const plain = folders.filter((folder) => !folder.split('/').some(isHiddenName));
    const items = await listNotes(this.memory, plain, (item) => noteMatches(item, query, now), limit);
    return items
      .sort((a, b) => Number(b.pinned) - Number(a.pinned) || newestItemFirst(a, b))
      .map((item) => ({ item, score: 0, why: savedText(item.recordedAt, now, zone) }));
  }

  /**
   * The text that the owner writes to a file of this PC. A note of theirs is for whoever reads its folder, but where they have
   * still to say who may hear of what stood there, that stays open.
   */
  ownersText(file: string, text: string): string {
    const path = isNotePath(file) ? attempt(() => this.memory.fileRel(file)) : undefined;
    if (!path || path.split('/').some(isHiddenName)) return text;
    return this.memory.isOwn(path) ? sealed(text) : text;
  }

  /** Runs what writes a file of this PC, which may be a note. */
  async whileWriting<Written>(file: string, write: () => Promise<Written>): Promise<Written> {
    const note = isNotePath(file) ? attempt(() => this.memory.read(this.memory.fileRel(file))) : undefined;
    const written = await write();
    if (note && !note.path.split('/').some(isHiddenName)) this.#notes.rewritten(note);
    return written;
  }

  /** Says who may hear of a note, by the marks behind its source. */
  mark(id: string, marks: readonly string[]): void {
    this.#notes.mark(this.memory.fileRel(id), marks);
  }

  /** A note of the same title and text in the same place is not written again. */
  save(input: NewNote): KnowledgeItem {
    const item = buildItem(input, this.services.clock.now(), this.#redact);
    const place = folderFor(scopeFolder(item.scope, item.scopeId), input.toldAtHome);
    const folder = place + (item.pinned ? `/${pinnedFolder}` : '');
    const path = this.memory.slot(folder, item.title, item.body);
    const same = this.memory.read(path);
    return same ? noteItem(same) : this.#notes.put({ ...itemNote(item, item.recordedAt), path });
  }

  /** A corrected note keeps its id; a row gets a successor. */
  correct(id: string, change: KnowledgeChange, by: string): KnowledgeItem {
    const path = this.fileOf(id);
    if (!path) return correctRow(this.services, id, change, by);
    const old = this.#notes.require(path);
    const { title, body } = titleAndBody(
      { title: change.title ?? old.title, body: change.body ?? old.text },
      this.#redact,
    );
    const now = this.services.clock.now();
    const note = { ...old, title, text: body, validTo: nextNoteEnd(old, 'unless past', now), by, updated: now };
    return { ...this.#notes.put(note, old), supersedes: noteId(path) };
  }

  expire(id: string, by: string, reason?: string): void {
    const { db, clock, log } = this.services;
    const path = this.fileOf(id);
    if (!path) {
      if (requireRow(db, id).expiredAt !== undefined) return;
      expireRow(db, id, clock.now());
    }
    const kept = path ? this.#notes.expire(path) : requireRow(db, id);
    log.info('knowledge expired', { id, by, reason });
    announceItem(this.services, kept);
  }

  /** Moves a note's file, so the item comes back with a new id. */
  pin(id: string, pinned: boolean, by: string): KnowledgeItem {
    const { db, log } = this.services;
    const changed = (item: KnowledgeItem) => {
      log.info('knowledge pinned', { id, pinned, by });
      return announceItem(this.services, item);
    };
    const path = this.fileOf(id);
    if (path) {
      const [note, target] = [this.#notes.require(path), pinnedPath(path, pinned)];
      return target === path ? noteItem(note) : changed(this.#notes.move(note, target));
    }
    const row = requireCurrentRow(db, id, 'Pin');
    if (row.pinned === pinned) return row;
    pinRow(db, id, pinned);
    return changed({ ...row, pinned });
  }

  /** Any version's id means the whole item. */
  forget(id: string, by: string): { ids: string[] } {
    const { db, log } = this.services;
    const path = this.#noteOf(id);
    const ids = path ? this.#notes.removeFile(path) : versionChain(db, requireRow(db, id));
    if (ids.length === 0) throwNotFound('Knowledge item');
    if (!path) db.tx(() => deleteKnowledgeRows(db, ids));
    log.info('knowledge forgotten', { by, count: ids.length, ids });
    announceRemoved(this.services, ids);
    return { ids };
  }

  /** Deletes those of the ids that are expired versions, and gives them. */
  purgeVersions(ids: readonly string[]): string[] {
    const { db } = this.services;
    const expired = [...new Set(ids)].filter((id) => rowItem(db, id)?.expiredAt !== undefined);
    if (expired.length === 0) return [];
    db.tx(() => deleteKnowledgeRows(db, expired));
    announceRemoved(this.services, expired);
    return expired;
  }

  /** For a note whose file is gone: its newest version. */
  get(id: string): KnowledgeItem | undefined {
    const { db } = this.services;
    const path = this.fileOf(id);
    if (!path) return rowItem(db, id);
    const note = this.memory.read(path);
    return note ? noteItem(note) : rowsSuperseding(db, noteId(path)).at(-1);
  }

  exists(id: string): boolean {
    return this.get(id) !== undefined;
  }

  /** Notes only, newest first. */
  list(query: ListQuery = {}): Promise<KnowledgeItem[]> {
    return listKnowledge(this.memory, query);
  }

  /** The newest notes of the whole memory: as many as a search sees. */
  newest(): Promise<KnowledgeItem[]> {
    return this.#hits.read();
  }

  async kinds(): Promise<KnowledgeKind[]> {
    const present = new Set((await this.newest()).map(({ kind }) => kind));
    return knowledgeKinds.filter((kind) => present.has(kind));
  }

  /** Oldest first. */
  history(id: string): KnowledgeItem[] {
    const { db } = this.services;
    const path = this.#noteOf(id);
    if (!path) {
      const row = rowItem(db, id);
      return row ? versionLine(db, row) : [];
    }
    const note = this.memory.read(path);
    return [...rowsSuperseding(db, noteId(path)), ...(note ? [noteItem(note)] : [])];
  }

  /** Those of the company, the agent's branch, the agent and the chat. */
  pinned(agentId: string, chatId?: string): KnowledgeItem[] {
    return pinnedNotesFor(this.memory, this.services, agentId, chatId);
  }

  /** The note that an id names; nothing for a row. */
  fileOf(id: string): string | undefined {
    const { db } = this.services;
    const path = isNotePath(id) ? id : knowledgeRow(db, id) ? undefined : pathOfOldId(db, id);
    return path && this.memory.fileRel(path);
  }

  /** The note that an id names, or whose version it is. */
  #noteOf(id: string): string | undefined {
    const owner = rowItem(this.services.db, id)?.supersedes;
    return this.fileOf(owner && isNotePath(owner) ? owner : id);
  }
}

interface ListQuery {
  scope?: KnowledgeScope;
  scopeId?: string;
  kind?: KnowledgeKind;
  kinds?: readonly KnowledgeKind[];
  pinned?: boolean;
  /** The line that it was kept from. */
  messageId?: string;
  before?: number;
  limit?: number;
  offset?: number;
}

async function listKnowledge(memory: MemoryFolder, query: ListQuery): Promise<KnowledgeItem[]> {
  const { scope, kind, kinds, pinned, messageId, before = Infinity, limit = 50, offset = 0 } = query;
  const scopeId = scope === 'global' ? undefined : (scope && normalizeScopeId(scope, query.scopeId)) || query.scopeId;
  const folder = scope ? (scopeId ? scopeFolder(scope, scopeId) : topFolderOf(scope)) : '';
  const passes = (item: KnowledgeItem) =>
    (!scope || item.scope === scope) &&
    (!scopeId || item.scopeId === safeSegment(scopeId)) &&
    (!kind || item.kind === kind) &&
    (!kinds?.length || kinds.includes(item.kind)) &&
    (pinned === undefined || item.pinned === pinned) &&
    (!messageId || plainSource(item.source.ref ?? '') === messageId) &&
    item.recordedAt < before;
  const items = await listNotes(memory, [folder], passes, offset + Math.min(limit, maxListed));
  return items.sort(newestItemFirst).slice(offset);
}

/** From the widest folder to the narrowest, and in each the oldest first. */
function pinnedNotesFor(
  memory: MemoryFolder,
  { db, clock }: Services,
  agentId: string,
  chatId?: string,
): KnowledgeItem[] {
  const spaceId = spaceOfAgent(db, agentId);
  const folders = [
    scopeFolder('global'),
    spaceId && scopeFolder('space', spaceId),
    scopeFolder('agent', agentId),
    chatId && scopeFolder('conversation', chatId),
  ];
  const isValid = (item: KnowledgeItem) => noteMatches(item, {}, clock.now());
  const notes: KnowledgeItem[] = [];
  for (const folder of folders.flatMap((one) => (one ? [one, folderFor(one, true)] : []))) {
    const pinned = `${folder}/${pinnedFolder}`;
    // Every turn asks, and most have no such folder: this look is the cheapest.
    if (!existsSync(memory.abs(pinned))) continue;
    notes.push(
      ...listNotesSync(memory, [pinned], isValid, maxPinned - notes.length)
        .sort(newestItemFirst)
        .reverse(),
    );
  }
  return notes;
}
