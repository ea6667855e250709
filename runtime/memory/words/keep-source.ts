import { basename, relative, sep } from 'node:path';
import { joinedMarks, marksOf, ownersMark } from '../../../common/records/note-marks.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { isHiddenName, isNotePath, noteId } from '../../storage/memory-paths.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { noteText, parseNote } from '../folder/note-file.ts';
import { nextSource, ownSource, saidBy } from './said-by.ts';
import { sourceOfText } from './whose-text.ts';

/** The text that an agent writes as a file, by its real path. In a note, others' words go on naming them. */
export async function withNoteSource(
  { services, agent, runId, conversationId }: ToolContext,
  path: string,
  text: string,
): Promise<string> {
  const { knowledge, clock } = services;
  const route = routeOfNote(services, path);
  if (!route) return text;
  const note = parseNote(route, text, clock.now());
  const place = { agentId: agent.id, runId, conversationId };
  const source = await sourceOfText(services, `${note.title} ${note.text}`, note.source ?? 'agent', place);
  const old = knowledge.memory.read(route);
  const next = old ? nextSource(old, { ...note, source }) : source;
  return saidBy(next) === saidBy(note.source)
    ? text
    : noteText({ ...note, source: next ?? ownSource('agent', [ownersMark]) });
}

/**
 * For an agent that writes or appends to a note as a file, which only the owner's turns do. Whatever marks it wrote itself, what
 * it added is the owner's affair. Call what this gives once the file is written.
 */
export function noteMarker({ services }: ToolContext, path: string): () => void {
  const { knowledge } = services;
  const route = routeOfNote(services, path);
  const old = route ? knowledge.memory.read(route) : undefined;
  return () => {
    if (!route || !knowledge.memory.read(route)) return;
    knowledge.mark(
      noteId(route),
      joinedMarks(old ? marksOf(old) : [], [ownersMark], (marks) => marks),
    );
    services.bus.emit('knowledge.sharing', {});
  };
}

function routeOfNote({ knowledge }: Services, path: string): string | undefined {
  const root = resolveRealPath(knowledge.memory.root);
  const isNote = realPathWithin(root, path) && isNotePath(path) && !isHiddenName(basename(path));
  return isNote ? relative(root, path).replaceAll(sep, '/') : undefined;
}
