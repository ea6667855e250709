import type { KnowledgeItem, KnowledgeKind } from '../../../../common/records/knowledge.ts';
import { keywordsOf } from '../../../../common/text/keywords.ts';
import { dateAndTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { folderFor, folderOf, isHomePath, noteId, notePath } from '../../../storage/memory-paths.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { hasEnded } from '../../knowledge/note-end.ts';
import type { MemoryWrite } from '../../knowledge/note-store.ts';
import { folderNotes, noteOfTitle } from '../../tools/folder-notes.ts';
import { datedText, sameButForValue, withFacts, withoutFact, wordsLacking } from '../../words/dated-facts.ts';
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

export interface PlacedNote {
  end: 'kept' | 'known' | 'late';
  path?: string;
  /** The pinned note or reference that says something else. It is not the companion's to change. */
  against?: KnowledgeItem;
}

/**
 * Puts what was said where it belongs: in the note that the model named, or in one of that title. There it stands beside all
 * but the words that the model says it puts right. Each speaker has their own, and what was said last holds, whenever it is noted.
 */
export async function placeNote(services: Services, given: HeardNote, namedId = ''): Promise<PlacedNote> {
  const entry = currentNote(services, namedId);
  const isFixed = entry !== undefined && isFixedNote(entry);
  // What is told at home stays apart from what all agents read.
  const named = entry && !isFixed && isHomePath(entry.id) === isHomePath(given.folder) ? entry : undefined;
  const heard = named ? { ...given, folder: folderOf(notePath(named.id)) } : given;
  const there = await folderNotes(services, heard.folder);
  const open = there.filter((note) => !isFixedNote(note));
  const target = named && isBySame(named, heard) ? named : (noteOfTitle(open, heard) ?? named);
  const isOutdated = target && saidAt(target) > heard.at;
  if (named && named !== target && !isOutdated && !saidBy(heard.source)) takeOut(services, named, heard.instead);
  const now = services.clock.now();
  const against = isFixed
    ? entry
    : noteOfTitle(
        there.filter((note) => isFixedNote(note) && !hasEnded(note, now)),
        heard,
      );
  if (against && !wordsLacking(against.body, heard.text)) return { end: 'known' };
  return { ...addFacts(services, heard, target), against };
}

function addFacts(services: Services, heard: HeardNote, target: KnowledgeItem | undefined): PlacedNote {
  const { knowledge } = services;
  const own = target && isBySame(target, heard) ? target : undefined;
  const title = target?.title ?? heard.title;
  const isTheirs = ({ source }: { source?: string }) => saidBy(source) === saidBy(heard.source);
  const path = own ? notePath(own.id) : knowledge.memory.slotWhere(heard.folder, title, isTheirs);
  const old = own ?? currentNote(services, noteId(path));
  if (!old && folderFor(heard.folder, false) !== peopleFolder) return write(services, heard, { path });
  const dateOf = (at: number) => dateAndTime(at, personZone(services));
  const isLate = old !== undefined && saidAt(old) > heard.at;
  // What was put right since then stays history.
  const versions = isLate ? knowledge.history(old.id).map(({ body }) => body) : [];
  if (isLate && !wordsLacking(versions.join('\n'), heard.text)) return { end: 'late' };
  // What ended stays history: no new fact brings it back.
  const body = old && !hasEnded(old, services.clock.now()) ? old.body : '';
  const text = withFacts(isLate ? datedText(body, dateOf(saidAt(old))) : body, {
    text: heard.text,
    stamp: `${dateOf(heard.at)}, ${heard.place}`,
    instead: isLate ? '' : heard.instead,
  });
  if (!text) return { end: 'known', path };
  if (target && !own && saidAt(target) <= heard.at && !saidBy(heard.source)) takeOut(services, target, heard.instead);
  const isOutdated = own !== undefined && !isLate && saysOutdated(own, heard);
  return write(services, heard, {
    path,
    title: isOutdated ? heard.title : title,
    text,
    validFrom: Math.max(heard.at, old ? saidAt(old) : 0),
  });
}

/** Whether a note's title holds what was put right: search shows titles alone. People are called what they are called. */
function saysOutdated({ title, body }: KnowledgeItem, { folder, text, instead }: HeardNote): boolean {
  if (!instead || folderFor(folder, false) === peopleFolder) return false;
  const [now, named] = [new Set(tellingWords(text)), new Set(tellingWords(title))];
  return tellingWords(instead).some((word) => named.has(word) && !now.has(word)) || !withoutFact(body, instead);
}

function tellingWords(text: string): string[] {
  return [...keywordsOf(text), ...(text.match(/\d+/g) ?? [])];
}

/** The owner puts right what others have said. */
function takeOut({ knowledge }: Services, { id }: KnowledgeItem, fact: string): void {
  const note = knowledge.memoryRead(notePath(id));
  // An older value of theirs would stand there as their last word.
  if (!note || sameButForValue(note.text, fact).length > 1) return;
  const text = withoutFact(note.text, fact);
  if (text) knowledge.memoryWrite({ ...note, text, source: note.source ?? storedSource(''), validTo: 'as before' });
  else knowledge.expire(id, subconsciousId);
}

function write({ knowledge }: Services, heard: HeardNote, more: Partial<MemoryWrite>): PlacedNote {
  const { folder, title, text, kind, source, at } = heard;
  const { outcome, path } = knowledge.memoryWrite({
    folder,
    title,
    text,
    kind,
    source,
    validFrom: at,
    validTo: 'unless past',
    by: subconsciousId,
    ...more,
  });
  return { end: outcome === 'unchanged' ? 'known' : 'kept', path };
}

/** Of a note that is gone the store still gives an older version. */
function currentNote({ knowledge }: Services, id: string): KnowledgeItem | undefined {
  const note = id ? knowledge.get(id) : undefined;
  return note?.expiredAt === undefined ? note : undefined;
}

function isBySame(note: KnowledgeItem, { source }: HeardNote): boolean {
  return saidBy(note.source) === saidBy(source);
}
