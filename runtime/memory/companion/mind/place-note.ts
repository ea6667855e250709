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
import { datedText, newSentences, sameButForValue, withFacts, withoutFact } from '../../words/dated-facts.ts';
import { type NoteSource, saidAt, saidBy, storedSource } from '../../words/said-by.ts';
import { isFixedNote, subconsciousId } from '../author.ts';

export const peopleFolder = 'company/people';

interface HeardNote {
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
 * Puts what was said where it belongs: in the note that the model named, or in one about the same. Each speaker has their own,
 * and what was said last holds, whenever it is noted.
 */
export async function placeNote(services: Services, given: HeardNote, namedId = '') {
  const named = currentNote(services, namedId);
  const heard = named ? { ...given, folder: folderOf(named) } : given;
  const target = named && isBySame(named, heard) ? named : ((await sameNoteIn(services, heard)) ?? named);
  if (target && (isFixedNote(target) || isThoughtsPath(notePath(target.id)))) return 'fixed';
  const outdated = target && saidAt(target) > heard.at;
  if (named && named !== target && !outdated && !saidBy(heard.source)) takeOut(services, named, heard.instead);
  if (heard.folder === peopleFolder || (target && !isSeenWhole(target))) return addFacts(services, heard, target);
  return outdated ? 'late' : write(services, heard, { path: target && notePath(target.id) });
}

/** Of such a note the model has only a part in front of it, so it grows. */
function addFacts(services: Services, heard: HeardNote, target: KnowledgeItem | undefined) {
  const own = target && isBySame(target, heard) ? target : undefined;
  const title = target?.title ?? heard.title;
  const isTheirs = ({ source }: { source?: string }) => saidBy(source) === saidBy(heard.source);
  const path = own ? notePath(own.id) : services.knowledge.memory.slotWhere(heard.folder, title, isTheirs);
  const old = own ?? currentNote(services, noteId(path));
  const dateOf = (at: number) => dateAndTime(at, personZone(services));
  const isLate = old !== undefined && saidAt(old) > heard.at;
  // What was put right since then stays history.
  const versions = isLate ? services.knowledge.history(old.id).map(({ body }) => body) : [];
  if (isLate && newSentences(versions.join('\n'), heard.text).length === 0) return 'late';
  const text = withFacts(isLate ? datedText(old.body, dateOf(saidAt(old))) : (old?.body ?? ''), {
    text: heard.text,
    stamp: `${dateOf(heard.at)}, ${heard.place}`,
    instead: isLate ? '' : heard.instead,
  });
  if (!text) return 'known';
  if (target && !own && saidAt(target) <= heard.at && !saidBy(heard.source)) takeOut(services, target, heard.instead);
  return write(services, heard, { path, title, text, validFrom: Math.max(heard.at, old ? saidAt(old) : 0) });
}

/** The owner puts right what others have said. */
function takeOut({ knowledge }: Services, { id }: KnowledgeItem, fact: string): void {
  const note = knowledge.memoryRead(notePath(id));
  // What they had said before that would stand there as their last word.
  const facts = note ? [fact, ...sameButForValue(note.text, fact)] : [];
  const text = facts.reduce(withoutFact, note?.text ?? '');
  if (note && text) knowledge.memoryWrite({ ...note, text, source: note.source ?? storedSource('') });
  else if (note) knowledge.expire(id, subconsciousId);
}

function write({ knowledge }: Services, heard: HeardNote, more: Partial<MemoryWrite>) {
  const { folder, title, text, kind, source, at } = heard;
  const note = { folder, title, text, kind, source, validFrom: at, by: subconsciousId, ...more };
  return knowledge.memoryWrite(note).outcome === 'unchanged' ? 'known' : 'kept';
}

async function sameNoteIn(services: Services, heard: HeardNote): Promise<KnowledgeItem | undefined> {
  const notes = await folderNotes(services, heard.folder);
  // Two people may have much in common.
  const mayBe = ({ title }: KnowledgeItem) =>
    heard.folder !== peopleFolder || foldForMatch(title) === foldForMatch(heard.title);
  return sameNote(notes.filter(mayBe), heard);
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

function folderOf({ id }: KnowledgeItem): string {
  return notePath(id).replace(/\/?[^/]*$/, '');
}
