import type { JsonObject } from '../../../../common/json.ts';
import { asObjects, trimmed } from '../../../../common/json.ts';
import type { KnowledgeItem } from '../../../../common/records/knowledge.ts';
import { marksOf, messageMark, ownersMark, plainSource, withMarks } from '../../../../common/records/note-marks.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { foldForMatch } from '../../../../common/text/keywords.ts';
import { localDate } from '../../../../common/time/local-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { speakersOf } from '../../../turns/input/speakers.ts';
import { namesOfColleagues } from '../../../visibility/colleague-turn.ts';
import { noteId, notePath, noteSlug } from '../../folder/memory-paths.ts';
import { scopeFolder } from '../../folder/scopes.ts';
import { isThoughtsPath } from '../../thoughts.ts';
import { folderNotes, sameNote } from '../../tools/folder-notes.ts';
import { approvalBacked } from '../../words/approval-claims.ts';
import { type NoteSource, ownSource, sourceFrom, storedSource } from '../../words/said-by.ts';
import { isFixedNote, noteSource, subconsciousId } from '../author.ts';
import { logQuietly } from '../quietly.ts';
import { shownText } from '../texts.ts';
import type { AgentMind } from './agent-mind.ts';
import { keptKinds } from './answer-format.ts';
import type { LookRequest } from './look-request.ts';
import { mergePersonNote, peopleFolder } from './person-note.ts';

const maxNotes = 3;

const refusals = {
  lineless: 'it names no line that it is from',
  unbacked: 'nobody gave that approval in their own words',
  fixed: 'that entry is pinned or a reference, and those I leave to the main AI',
  failed: 'it could not be written',
};

/** Writes the notes that an answer wants kept, and has the model told of each that was refused. */
export async function keepNotes(services: Services, mind: AgentMind, request: LookRequest, wanted: unknown) {
  const counts = { kept: 0, dropped: 0, skipped: 0 };
  const notKept = logQuietly(services.log, 'subconscious note not kept', { agentId: mind.agentId });
  for (const item of asObjects(wanted).slice(0, maxNotes)) {
    const end = (await keepNote(services, mind, request, item).catch(notKept)) ?? 'failed';
    if (end in refusals) {
      const title = shownText(services, trimmed(item.title), 120);
      mind.refused.push(`"${title}": ${refusals[end as keyof typeof refusals]}`);
    }
    counts[end === 'kept' ? 'kept' : end === 'unbacked' ? 'dropped' : 'skipped']++;
  }
  return counts;
}

async function keepNote(services: Services, mind: AgentMind, request: LookRequest, item: JsonObject) {
  const { knowledge, secrets, clock } = services;
  const [title, text] = [firstChars(secrets.redact(trimmed(item.title)), 160), trimmed(item.text)];
  if (!title || !text) return 'known';
  const source = sourceOfLines(services, mind, item.from, noteSource(request));
  if (!source) return 'lineless';
  const personsWords = mind.recent.filter(({ chat }) => chat === request.conversationId).map(({ person }) => person);
  if (!approvalBacked(`${title}. ${text}`, personsWords.join('\n'))) return 'unbacked';

  const entry = mind.entry(item.n);
  if (entry?.fixed) return 'fixed';
  const folder = noteFolder(request, item.folder);
  const target = entry?.note ? knowledge.get(entry.note) : await sameNoteIn(services, folder, title, text);
  if (target && (isFixedNote(target) || isThoughtsPath(notePath(target.id)))) return 'fixed';

  const path = target && notePath(target.id);
  const kind = keptKinds.find((known) => known === item.kind);
  const note = { path, folder, title, text, kind, source, by: subconsciousId };
  const person = path?.startsWith(`${peopleFolder}/`) && knowledge.memoryRead(path);
  if (person) {
    const merged = mergePersonNote(
      person.text,
      text,
      `${localDate(clock.now(), personZone(services))}, ${plainSource(note.source)}`,
    );
    if (!merged) return 'known';
    const both = person.source ? storedSource(withMarks(person.source, marksOf(note))) : note.source;
    Object.assign(note, { title: person.title, text: merged, source: both });
  }
  return knowledge.memoryWrite(note).outcome === 'unchanged' ? 'known' : 'kept';
}

/** The lines that it is from say whose words a note holds, and who may hear of it. */
function sourceOfLines(services: Services, mind: AgentMind, numbers: unknown, source: string): NoteSource | undefined {
  const told = Array.isArray(numbers) ? numbers.flatMap((number) => mind.told.get(number) ?? []) : [];
  const lines = told.flatMap(({ messageId }) => (messageId && services.chats.message(messageId)) || []);
  const woke = told.some(({ messageId }) => messageId === undefined);
  const marks = [...lines.map(({ id }) => messageMark(id)), ...(woke ? [ownersMark] : [])];
  const names = namesOfColleagues(services, speakersOf(services, mind.agentId, lines).colleagues);
  if (marks.length === 0) return undefined;
  return names ? sourceFrom(names, source, marks) : ownSource(source, marks);
}

function noteFolder({ agent, conversationId }: LookRequest, word: unknown): string {
  if (word === 'people') return peopleFolder;
  if (word === 'agent') return scopeFolder('agent', agent.id);
  if (word === 'chat' && conversationId) return scopeFolder('conversation', conversationId);
  return word === 'branch' && agent.spaceId ? scopeFolder('space', agent.spaceId) : scopeFolder('global');
}

async function sameNoteIn(services: Services, folder: string, title: string, text: string) {
  const notes = await folderNotes(services, folder);
  return folder === peopleFolder ? findPersonNote(services, notes, title) : sameNote(notes, title, text);
}

/** By the name alone: two people may have much in common. The listing holds only the newest notes. */
function findPersonNote({ knowledge }: Services, notes: KnowledgeItem[], name: string): KnowledgeItem | undefined {
  const isTheirs = (note?: KnowledgeItem) => note !== undefined && foldForMatch(note.title) === foldForMatch(name);
  return notes.find(isTheirs) ?? [knowledge.get(noteId(`${peopleFolder}/${noteSlug(name)}.md`))].find(isTheirs);
}
