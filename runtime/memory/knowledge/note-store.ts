import { dropUndefined, setFields } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import { humanId, newId } from '../../../common/ids.ts';
import { asKnowledgeKind, type KnowledgeItem } from '../../../common/records/knowledge.ts';
import { isAddedTo, isMarked, joinedMarks, marksOf, withMarks } from '../../../common/records/note-marks.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { stringList } from '../../../common/text/front-matter.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { folderOf, noteId, notePath } from '../../storage/memory-paths.ts';
import { whoseNote } from '../colleagues/colleague-memory.ts';
import { withoutNewerLines } from '../colleagues/note-hearers.ts';
import { describeScopeFolder, describeTopFolders } from '../folder/describe-folders.ts';
import type { MemoryFolder } from '../folder/memory-folder.ts';
import { type MemoryNote, noteText } from '../folder/note-file.ts';
import { noteItem } from '../folder/note-item.ts';
import { pinnedPath, topFolderOf } from '../folder/scopes.ts';
import type { MemorySync } from '../search/memory-sync.ts';
import { newSentences, wordsLacking } from '../words/dated-facts.ts';
import { type NoteSource, nextSource, saidBy, storedSource } from '../words/said-by.ts';
import { announceItem } from './announce.ts';
import { storedText } from './build-item.ts';
import { deleteKnowledgeRows, insertKnowledgeRow, moveVersions, rowsSuperseding } from './knowledge-rows.ts';
import { type NoteEnd, nextNoteEnd } from './note-end.ts';

export interface MemoryWrite extends Partial<Omit<MemoryNote, 'kind' | 'validTo' | 'updated' | 'untrusted' | 'extra'>> {
  /**
   * Without a path: the note of this title in this folder, or a new one. What was told to a model at home has a folder of
   * its own: `noteFolderFor` gives an agent's, `folderFor` any.
   */
  folder?: string;
  title: string;
  text: string;
  source: NoteSource;
  validTo: NoteEnd;
  /** An unknown one keeps the note's kind. */
  kind?: string;
  /** Taken off the note, which otherwise keeps what is left out here. */
  without?: readonly RemovableField[];
}

/** What a writer can take off a note again. The others are always there, have a word for "none", or are no writer's to set. */
type RemovableField = Exclude<
  keyof MemoryNote,
  'path' | 'title' | 'text' | 'description' | 'kind' | 'source' | 'by' | 'updated' | 'validTo' | 'untrusted' | 'extra'
>;
const removable: Record<RemovableField, true> = { tags: true, confidence: true, validFrom: true };
export const removableFields = Object.keys(removable) as RemovableField[];

/** What is written down as it was given, or was masked before. Any other text passes `redact` in `write`. */
type AsGiven = 'path' | 'title' | 'text' | 'by' | 'confidence' | 'validFrom';

export interface MemoryWritten {
  path: string;
  outcome: 'created' | 'updated' | 'unchanged';
  /** The note that it would have replaced, which somebody else said. */
  beside?: string;
  /** The note as it was, with no more than the new text lacks. */
  replaced?: KnowledgeItem;
}

/** Changes notes. A file changes inside the transaction of its version rows, so a failure leaves both as they were. */
export class NoteStore {
  #topDescribed = false;

  constructor(
    private readonly memory: MemoryFolder,
    private readonly sync: MemorySync,
    private readonly services: Services,
  ) {}

  describeTop(): void {
    if (this.#topDescribed) return;
    this.#topDescribed = true;
    guarded(this.services.log, 'memory: top folders not described', () => describeTopFolders(this.memory));
  }

  require(path: string): MemoryNote {
    return this.memory.read(path) ?? throwNotFound('Knowledge item');
  }

  write(input: MemoryWrite): MemoryWritten {
    const { memory } = this;
    const redact = (text: string) => this.services.secrets.redact(text);
    const [title, text] = [storedText(input.title, redact), storedText(input.text, redact)];
    if (!title || !text) throwBadRequest('A memory file needs a title and a text.');
    const meant = input.path
      ? memory.fileRel(input.path)
      : memory.slot(memory.rel(input.folder ?? topFolderOf('global')), title);
    const path = this.#placeFor(meant, { title, text, source: input.source });
    const old = memory.read(path);
    if (!old && memory.exists(path))
      throw new OstrelError('conflict', `There already is a file ${path}, and it is no readable note.`);

    const { folder: _, without = [], validTo, description, tags, source, kind, ...more } = input;
    more satisfies Record<Exclude<keyof typeof more, AsGiven>, never>;
    const given = dropUndefined({
      ...more,
      description: description && oneLine(redact(description)),
      kind: asKnowledgeKind(kind),
      tags: tags && stringList(tags).map(redact),
      source: storedSource(redact(source.trim())),
    });
    const now = this.services.clock.now();
    const lost = without.filter((name) => old?.[name] !== undefined);
    const kept = { ...old, ...Object.fromEntries(lost.map((name) => [name, undefined])) };
    const note = { ...kept, ...given, path, title, text, validTo: nextNoteEnd(old, validTo, now), updated: now };
    if (old) setFields(note, { source: sourceOfBoth(this.services, old, note) });
    if (old && lost.length === 0 && contentOf(old) === contentOf(note)) return { path, outcome: 'unchanged' };
    this.put(note, old);
    if (isAddedTo(marksOf(note))) this.services.bus.emit('knowledge.sharing', {});
    const gone = old ? newSentences(text, old.text).join('\n') : '';
    return {
      path,
      outcome: old ? 'updated' : 'created',
      ...(path !== meant && { beside: meant }),
      ...(old && gone && { replaced: noteItem({ ...old, text: gone }) }),
    };
  }

  /** What others say stands beside a note that is not theirs to replace. */
  #placeFor(path: string, next: { title: string; text: string; source: NoteSource }): string {
    const fits = (old: MemoryNote) => mayReplace(this.services, old, next);
    const there = this.memory.read(path);
    if (!there || fits(there)) return path;
    const folder = folderOf(pinnedPath(path, false));
    return this.memory.slotWhere(folder, next.title, fits);
  }

  put(note: MemoryNote, old?: MemoryNote): KnowledgeItem {
    const { db } = this.services;
    this.describeTop();
    describeScopeFolder(this.memory, db, note.path);
    db.tx(() => {
      if (old) this.#keepVersion(old);
      this.memory.write(note.path, note);
    });
    this.sync.changed(note.path);
    this.sync.wrote(note.path, noteItem(note));
    return announceItem(this.services, noteItem(note));
  }

  /** After somebody wrote over the note's file: as with any change, what it said stays as a version. */
  rewritten(old: MemoryNote): void {
    const note = this.memory.read(old.path);
    if (!note || contentOf(note) === contentOf(old)) return;
    this.services.db.tx(() => this.#keepVersion(old));
    this.sync.seenTo(old.path);
    this.sync.changed(old.path);
    announceItem(this.services, noteItem(note));
  }

  /** The same for a note that was changed past the app, as far as it was read before. */
  keepOld(old: KnowledgeItem): void {
    const now = this.memory.read(notePath(old.id));
    if (now && (now.text !== old.body || now.title !== old.title)) this.#keepItem(old);
  }

  /** Says anew who may hear of the note. Its words, its time and its older versions stay. */
  mark(path: string, marks: readonly string[]): void {
    const note = this.require(path);
    this.memory.write(path, { ...note, source: storedSource(withMarks(note.source ?? note.by ?? humanId, marks)) });
    this.sync.changed(path);
  }

  /** Gives the version that stays. */
  expire(path: string): KnowledgeItem {
    const kept = this.services.db.tx(() => {
      const version = this.#keepVersion(this.require(path));
      this.memory.remove(path);
      return version;
    });
    this.sync.removed(path);
    return kept;
  }

  /** The note's id changes with its path, and its versions follow. */
  move(note: MemoryNote, path: string): KnowledgeItem {
    if (this.memory.exists(path)) throw new OstrelError('conflict', `There already is a file ${path}.`);
    this.services.db.tx(() => {
      moveVersions(this.services.db, noteId(note.path), noteId(path));
      this.memory.move(note.path, path);
    });
    this.sync.removed(note.path);
    this.sync.changed(path);
    return noteItem({ ...note, path });
  }

  /** Gives the ids that are gone, the note's first; none when there was neither a file nor a version. */
  removeFile(path: string): string[] {
    const { db } = this.services;
    const versions = rowsSuperseding(db, noteId(path)).map(({ id }) => id);
    if (versions.length === 0 && !this.memory.exists(path)) return [];
    db.tx(() => {
      deleteKnowledgeRows(db, versions);
      this.memory.remove(path);
    });
    this.sync.removed(path);
    return [noteId(path), ...versions];
  }

  #keepVersion(note: MemoryNote): KnowledgeItem {
    return this.#keepItem(noteItem(note));
  }

  #keepItem({ description: _, ...item }: KnowledgeItem): KnowledgeItem {
    const version = {
      ...item,
      id: newId('kn'),
      pinned: false,
      expiredAt: this.services.clock.now(),
      supersedes: item.id,
    };
    insertKnowledgeRow(this.services.db, version);
    return version;
  }
}

function sourceOfBoth(services: Services, old: MemoryNote, next: MemoryNote): NoteSource | undefined {
  const source = nextSource(old, next);
  const added = isMarked(source) ? marksOf({ source }) : [];
  if (added.length === 0 && !isMarked(old.source)) return source;
  return storedSource(
    withMarks(
      source ?? '',
      joinedMarks(marksOf(old), added, (marks) => withoutNewerLines(services, marks)),
    ),
  );
}

/** Who wrote it and how sure they were is no change of a note. */
function contentOf(note: MemoryNote): string {
  return noteText({
    ...note,
    updated: 0,
    by: undefined,
    confidence: undefined,
    untrusted: undefined,
    extra: undefined,
  });
}

interface Version {
  source?: string;
  text: string;
}

/**
 * Whether a new text may take the place of an older one. The owner and their agents replace anything; others only what they
 * said themselves, or a text of which nothing is lost.
 */
function mayReplace(services: Services, old: Version, next: Version): boolean {
  const [before, now] = [saidBy(old.source), saidBy(next.source)];
  if (!now || !wordsLacking(next.text, old.text)) return true;
  const people = whoseNote(services, next.source);
  if (people.length > 0) return people.every((id) => whoseNote(services, old.source).includes(id));
  // Nobody knows one page, app or mail from another by what it is called.
  return now === before && services.people.list().some(({ name }) => now === `said by ${name}`);
}
