import { attempt } from '../../../common/attempt.ts';
import { ownerEntryId } from '../../../common/ids.ts';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import type { Message } from '../../../common/records/message.ts';
import { marksOfItem, messageMark, peopleMark, plainSource } from '../../../common/records/note-marks.ts';
import { lineReaches } from '../../org/reporting-lines.ts';
import type { Services } from '../../services.ts';
import { noteId, notePath } from '../../storage/memory-paths.ts';
import { asCrowd, isMailSender, scriptId } from '../../visibility/colleague-ids.ts';
import { type ColleagueView, colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { isPrivateSpace } from '../../visibility/private-space.ts';
import { spacesOfPerson } from '../../visibility/visible-agents.ts';
import { isPinnedPath } from '../folder/scopes.ts';
import { spaceOfAgent } from '../search/knowledge-query.ts';
import { isThoughtsPath } from '../thoughts.ts';
import { type NoteSource, sourceFrom } from '../words/said-by.ts';
import { noteHearer } from './note-hearers.ts';

type Needs = Pick<Services, 'db' | 'agents' | 'runs' | 'chats' | 'knowledge' | 'people'>;

// What a turn that follows colleagues' words may do in the memory. A path is relative to the memory folder.

export type Note = Pick<KnowledgeItem, 'id' | 'source' | 'createdBy'>;

/** Tells the notes that the turn may read: each way in which a note's words reach an agent asks here. */
export function noteOpener(
  services: Pick<Services, 'db' | 'agents' | 'runs' | 'chats' | 'people'>,
  view: ColleagueView,
): (note: Note) => boolean {
  const mayHear = noteHearer(services, view);
  return (note) => {
    const path = notePath(note.id);
    // The companion's own thoughts are about all that it has heard.
    return !isThoughtsPath(path) && seesPlace(services, view, path) && mayHear(marksOfItem(note));
  };
}

/**
 * The same for a note by its path, with its ending or without, as the tools open it. Whether there is one at all is not for them
 * either, when it is closed.
 */
export function seesNote(services: Needs, view: ColleagueView, path: string): boolean {
  const note = attempt(() => services.knowledge.get(noteId(services.knowledge.memory.fileRel(path))));
  return note !== undefined && noteOpener(services, view)(note);
}

/** What other agents keep, and what was noted for chats and spaces that are none of theirs, stays closed to them. */
export function seesPlace(
  services: Pick<Services, 'db' | 'agents' | 'people'>,
  view: ColleagueView,
  path: string,
): boolean {
  const { db, people } = services;
  const { agentId } = view.run;
  const [top, id] = topAndIdOf(path);
  // A member's PC has that member's notes, and none of the company's but those of its agents and chats.
  if (view.people.includes(ownerEntryId) && top !== 'agents' && top !== 'chats') return false;
  if (!id) return true;
  if (top === 'agents') return id === agentId && !keepsForOwner(services, view);
  if (top === 'chats') return view.readsFrom(id) !== undefined;
  if (top !== 'branches') return true;
  // Some file systems open a folder by other spellings of its name too.
  if (!services.agents.spaces.get(id) || isPrivateSpace(services, id)) return false;
  if (id === spaceOfAgent(db, agentId)) return true;
  return view.people.every((reader) => {
    const entry = people.repo.get(reader);
    return entry !== undefined && spacesOfPerson(db, entry)(id);
  });
}

/**
 * What an agent of a private space keeps is the owner's, also when colleagues may give it work. A mailbox and a script
 * are the owner's own.
 */
export function keepsForOwner(
  services: Pick<Services, 'db' | 'agents'>,
  { people, run: { agentId } }: ColleagueView,
): boolean {
  const isOthers = (id: string) => !isMailSender(id) && id !== scriptId && !lineReaches(services, agentId, id);
  return isPrivateSpace(services, services.agents.get(agentId)?.spaceId) && people.some(isOthers);
}

/**
 * What others say may be noted, in notes of their own: the company goes by what stands in those that are there. A pinned
 * note is in agents' prompts, whoever they work for, and a reference is its person's own word.
 */
export function writesMemory(services: Needs, view: ColleagueView, given: string): boolean {
  const { knowledge } = services;
  const path = knowledge.memory.fileRel(given);
  const [top, id] = topAndIdOf(path);
  const isForged = top === 'references' && !view.people.every((writer) => writer === id);
  const isOwn = isThoughtsPath(path) || isPinnedPath(path.toLowerCase());
  if (isOwn || isForged || !seesPlace(services, view, path)) return false;
  if (!knowledge.exists(noteId(path))) return true;
  const source = knowledge.memoryRead(path)?.source;
  return seesNote(services, view, path) && view.crowd.every((writer) => whoseNote(services, source).includes(writer));
}

/** The source of a note from a turn that follows others' words. `lines`: those that it is from, as far as it names any. */
export function sourceOfOthers({ names, people, run }: ColleagueView, lines: readonly Message[] = []): NoteSource {
  const marks = lines.length > 0 ? lines.map(({ id }) => messageMark(id)) : [peopleMark(people)];
  return sourceFrom(names, `run:${run.id}`, marks);
}

/** The others whose turn wrote it. */
export function whoseNote(services: Pick<Services, 'runs'>, source = ''): string[] {
  const [, runId] = /(?:^| )run:(\S+)$/.exec(plainSource(source)) ?? [];
  return runId ? asCrowd(colleaguesBehind(services, runId)) : [];
}

/** Some file systems open "Agents/…" too. */
function topAndIdOf(path: string): [top: string, id: string | undefined] {
  const [top = '', id] = path.split('/');
  return [top.toLowerCase(), id || undefined];
}
