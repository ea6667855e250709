import type { KnowledgeItem, KnowledgeKind } from '../../../../common/records/knowledge.ts';
import { foldForMatch } from '../../../../common/text/keywords.ts';
import { dateAndTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { maxHeadChars } from '../../finder/subconscious-search.ts';
import { noteId, notePath } from '../../folder/memory-paths.ts';
import type { MemoryWrite } from '../../knowledge/note-store.ts';
import { isThoughtsPath } from '../../thoughts.ts';
import { folderNotes, sameNote } from '../../tools/folder-notes.ts';
import { withFacts, withoutFact } from '../../words/dated-facts.ts';
import { type NoteSource, saidAt, saidBy, storedSource } from '../../words/said-by.ts';
import { isFixedNote, subconsciousId } from '../author.ts';

export const peopleFolder = 'company/people';

export interface HeardNote {
  folder: string;
  title: string;
  text: string;
  kind?: KnowledgeKind;
  source: NoteSource;
  /** The chat in which it was said. */
  place: string;
  /** When it was said. */
  at: number;
  /** What the note that it updates says and no longer holds. */
  instead: string;
}

/**
 * Puts what was said where it belongs: in the note that the model named, or in one about the same. What was said last holds,
 * whenever it is noted.
 */
export async function placeNote(services: Services, heard: HeardNote, named = '') {
  const target = currentNote(services, named) ?? (await sameNoteIn(services, heard));
  if (target && (isFixedNote(target) || isThoughtsPath(notePath(target.id)))) return 'skipped';
  if (folderOf(target, heard) === peopleFolder || (target && !isSeenWhole(target)))
    return addFacts(services, heard, target);
  if (target && saidAt(target) > heard.at) return 'skipped';
  return write(services, heard, { path: target && notePath(target.id) });
}

/** A note that grows. Each speaker has their own, so that it is always clear who said what. */
function addFacts(services: Services, heard: HeardNote, target: KnowledgeItem | undefined) {
  const { knowledge } = services;
  const [title, folder] = [target?.title ?? heard.title, folderOf(target, heard)];
  const path =
    target && isBySame(target, heard)
      ? notePath(target.id)
      : knowledge.memory.slotWhere(folder, title, ({ source }) => saidBy(source) === saidBy(heard.source));
  const old = currentNote(services, noteId(path));
  const instead = target && saidAt(target) > heard.at ? '' : heard.instead;
  const stamp = `${dateAndTime(heard.at, personZone(services))}, ${heard.place}`;
  const text = withFacts(old?.body ?? '', { text: heard.text, stamp, instead });
  if (!text) return 'skipped';
  if (target && path !== notePath(target.id) && !saidBy(heard.source)) takeOut(services, target, instead);
  return write(services, heard, { path, title, text, validFrom: Math.max(heard.at, old ? saidAt(old) : 0) });
}

/** The owner puts right what others have said. */
function takeOut({ knowledge }: Services, { id }: KnowledgeItem, fact: string): void {
  const note = knowledge.memoryRead(notePath(id));
  const text = note && withoutFact(note.text, fact);
  if (text) knowledge.memoryWrite({ ...note, text, source: note.source ?? storedSource('') });
  else if (note) knowledge.expire(id, subconsciousId);
}

function write({ knowledge }: Services, heard: HeardNote, more: Partial<MemoryWrite>) {
  const { folder, title, text, kind, source, at } = heard;
  const note = { folder, title, text, kind, source, validFrom: at, by: subconsciousId, ...more };
  return knowledge.memoryWrite(note).outcome === 'unchanged' ? 'skipped' : 'kept';
}

async function sameNoteIn(services: Services, heard: HeardNote): Promise<KnowledgeItem | undefined> {
  const { folder, title, text } = heard;
  const notes = await folderNotes(services, folder);
  const find = (among: KnowledgeItem[]) =>
    // Two people may have much in common.
    folder === peopleFolder
      ? among.find((note) => foldForMatch(note.title) === foldForMatch(title))
      : sameNote(among, title, text);
  return find(notes.filter((note) => isBySame(note, heard))) ?? find(notes);
}

/** Of a note that is gone the store still gives an older version. */
function currentNote({ knowledge }: Services, id: string): KnowledgeItem | undefined {
  const note = id ? knowledge.get(id) : undefined;
  return note?.expiredAt === undefined ? note : undefined;
}

function isBySame(note: KnowledgeItem, { source }: HeardNote): boolean {
  return saidBy(note.source) === saidBy(source);
}

function isSeenWhole({ createdBy, body }: KnowledgeItem): boolean {
  return createdBy === subconsciousId || body.length <= maxHeadChars;
}

function folderOf(target: KnowledgeItem | undefined, { folder }: HeardNote): string {
  return target ? notePath(target.id).replace(/\/?[^/]*$/, '') : folder;
}
