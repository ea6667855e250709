import { relative, sep } from 'node:path';
import { realPathWithin, resolveRealPath } from '../../security/real-path.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { isNotePath } from '../folder/memory-paths.ts';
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
  const root = resolveRealPath(knowledge.memory.root);
  if (!realPathWithin(root, path) || !isNotePath(path)) return text;
  const route = relative(root, path).replaceAll(sep, '/');
  const note = parseNote(route, text, clock.now());
  const place = { agentId: agent.id, runId, conversationId };
  const source = await sourceOfText(services, `${note.title} ${note.text}`, note.source ?? 'agent', place);
  const old = knowledge.memory.read(route);
  const next = old ? nextSource(old, { ...note, source }) : source;
  return saidBy(next) === saidBy(note.source) ? text : noteText({ ...note, source: next ?? ownSource('agent') });
}
