import { asObjects, type JsonObject, trimmed } from '../../../../common/json.ts';
import { type KnowledgeItem, type KnowledgeKind, noteKinds } from '../../../../common/records/knowledge.ts';
import { isOwnersOwn, type Message } from '../../../../common/records/message.ts';
import { messageMark, ownersMark } from '../../../../common/records/note-marks.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { keywordsOf } from '../../../../common/text/keywords.ts';
import { dateAndTime } from '../../../../common/time/format-time.ts';
import { noteFolderFor } from '../../../models/home/home-notes.ts';
import type { Services } from '../../../services.ts';
import { folderFor, folderOf, isHomePath, type NoteFolder, noteId, notePath } from '../../../storage/memory-paths.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { seesPlace } from '../../colleagues/colleague-memory.ts';
import { scopeFolder } from '../../folder/scopes.ts';
import { noteHasEnded } from '../../knowledge/note-end.ts';
import type { MemoryWrite } from '../../knowledge/note-store.ts';
import { folderNotes, noteOfTitle } from '../../tools/folder-notes.ts';
import { approvalBacked } from '../../words/approval-claims.ts';
import {
  datedText,
  newestFactsFirst,
  sameButForValue,
  withFacts,
  withoutFact,
  wordsLacking,
} from '../../words/dated-facts.ts';
import {
  type NoteSource,
  ownersWord,
  ownSource,
  saidAt,
  saidBy,
  sourceFrom,
  storedSource,
} from '../../words/said-by.ts';
import { sayersOf } from '../../words/whose-text.ts';
import { isFixedNote, noteSource, subconsciousId } from '../author.ts';
import type { SubconsciousHint } from '../hints.ts';
import { logQuietly } from '../quietly.ts';
import { shownText } from '../texts.ts';
import { type AgentMind, noteEntry } from './agent-mind.ts';
import type { LookRequest } from './look-request.ts';

const maxNotes = 3;
const maxTold = 10;

const refusals = {
  lineless: 'it names no line that it is from',
  unbacked: 'nobody gave that approval in their own words',
  late: 'memory holds what was said after it',
  failed: 'it could not be written',
  more: 'I keep three at a time, so it needs to be given again',
};

const peopleFolder = 'company/people';

/**
 * Writes the notes that an answer wants kept, and has the model told of each that was refused. Gives a pointer for each that
 * contradicts what only the agent may put right.
 */
export async function keepNotes(services: Services, mind: AgentMind, request: LookRequest, wanted: unknown) {
  const counts = { kept: 0, dropped: 0, skipped: 0 };
  const hints: SubconsciousHint[] = [];
  const notKept = logQuietly(services.log, 'subconscious note not kept', { agentId: mind.agentId });
  for (const [at, item] of asObjects(wanted).slice(0, maxTold).entries()) {
    const placing = at < maxNotes ? keepNote(services, mind, request, item).catch(notKept) : undefined;
    const placed: End = (await placing) ?? { end: placing ? 'failed' : 'more' };
    const { end, path, against } = placed;
    if (end in refusals) {
      const title = shownText(services, trimmed(item.title), 120);
      mind.refused.push(`"${title}": ${refusals[end as keyof typeof refusals]}`);
    }
    if (path && against) hints.push(...contradiction(services, path, against));
    counts[end === 'kept' ? 'kept' : end === 'unbacked' ? 'dropped' : 'skipped']++;
  }
  return { ...counts, hints };
}

type End = Omit<PlacedNote, 'end'> & { end: PlacedNote['end'] | keyof typeof refusals };

async function keepNote(services: Services, mind: AgentMind, request: LookRequest, item: JsonObject): Promise<End> {
  const [title, text] = [firstChars(services.secrets.redact(trimmed(item.title)), 160), trimmed(item.text)];
  if (!title || !text) return { end: 'known' };
  const place = noteSource(request);
  const lines = namedLines(services, mind, item.from);
  const source = sourceOfLines(services, mind, lines, place);
  if (!source) return { end: 'lineless' };
  const personsWords = mind.recent.filter(({ chat }) => chat === request.conversationId).map(({ person }) => person);
  if (!approvalBacked(`${title}. ${text}`, personsWords.join('\n'))) return { end: 'unbacked' };

  const heard = {
    folder: noteFolderFor(services, { ...mind, runId: request.runId }, noteFolder(services, request, item.folder)),
    title,
    text,
    kind: noteKinds.find((known) => known === item.kind),
    source,
    place,
    at: Math.max(...lines.map((line) => line?.createdAt ?? services.clock.now())),
    instead: trimmed(item.instead),
  };
  return placeNote(services, heard, mind.entry(item.n)?.note);
}

/** A pinned note stands in every agent's prompt, and only the main AI changes it. */
function contradiction(services: Services, path: string, against: KnowledgeItem): SubconsciousHint[] {
  const note = services.knowledge.get(noteId(path));
  if (!note) return [];
  const words = shownText(services, `${note.title}: ${newestFactsFirst(note.body)}`, 300);
  const line = `${words} – ${notePath(against.id)} does not say so, and agents go by that: I put it right there, or ask which holds.`;
  const { key, open } = noteEntry(note);
  return [{ id: key, line, open, version: note.recordedAt }];
}

/** The lines that it is from. What woke a turn without one is nothing of a chat's. */
function namedLines({ chats }: Services, mind: AgentMind, numbers: unknown): (Message | undefined)[] {
  const told = Array.isArray(numbers) ? numbers.flatMap((number) => mind.told.get(number) ?? []) : [];
  return told.flatMap(({ messageId }) => (messageId === undefined ? [undefined] : (chats.message(messageId) ?? [])));
}

/** They say whose words a note holds, and who may hear of it. */
function sourceOfLines(
  services: Services,
  mind: AgentMind,
  named: readonly (Message | undefined)[],
  source: string,
): NoteSource | undefined {
  if (named.length === 0) return undefined;
  const lines = named.filter((line) => line !== undefined);
  const marks = [...lines.map(({ id }) => messageMark(id)), ...(lines.length < named.length ? [ownersMark] : [])];
  const names = sayersOf(services, mind.agentId, lines);
  if (names) return sourceFrom(names, source, marks);
  const own = ownSource(source, marks);
  return lines.length === named.length && lines.every(isOwnersOwn) ? ownersWord(own) : own;
}

function noteFolder(services: Services, { agent, runId, conversationId }: LookRequest, word: unknown): string {
  const chat = conversationId && scopeFolder('conversation', conversationId);
  const branch = agent.spaceId && scopeFolder('space', agent.spaceId);
  const folders = { people: peopleFolder, agent: scopeFolder('agent', agent.id), chat, branch };
  const folder = folders[word as keyof typeof folders] || scopeFolder('global');
  const view = colleagueView(services, runId);
  return view && chat && !seesPlace(services, view, folder) ? chat : folder;
}

interface HeardNote {
  folder: NoteFolder;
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

interface PlacedNote {
  end: 'kept' | 'known' | 'late';
  path?: string;
  /** The pinned note or reference that says something else. It is not the companion's to change. */
  against?: KnowledgeItem;
}

/**
 * Puts what was said where it belongs: in the note that the model named, or in one of that title. There it stands beside all
 * but the words that the model says it puts right. Each speaker has their own, and what was said last holds, whenever it is noted.
 */
async function placeNote(services: Services, given: HeardNote, namedId = ''): Promise<PlacedNote> {
  const entry = currentNote(services, namedId);
  const isFixed = entry !== undefined && isFixedNote(entry);
  // What is told at home stays apart from what all agents read.
  const isHome = isHomePath(given.folder);
  const named = entry && !isFixed && isHomePath(entry.id) === isHome ? entry : undefined;
  const heard = named ? { ...given, folder: folderFor(folderOf(notePath(named.id)), isHome) } : given;
  const there = await folderNotes(services, heard.folder);
  const open = there.filter((note) => !isFixedNote(note));
  const target = named && isBySame(named, heard) ? named : (noteOfTitle(open, heard) ?? named);
  const isOutdated = target && saidAt(target) > heard.at;
  if (named && named !== target && !isOutdated && !saidBy(heard.source)) takeOut(services, named, heard.instead);
  const now = services.clock.now();
  const against = isFixed
    ? entry
    : noteOfTitle(
        there.filter((note) => isFixedNote(note) && !noteHasEnded(note, now)),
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
  const body = old && !noteHasEnded(old, services.clock.now()) ? old.body : '';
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
