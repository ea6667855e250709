import { attempt } from '../../../../common/attempt.ts';
import { nextRound } from '../../../../machine/next-round.ts';
import type { Services } from '../../../services.ts';
import { mindReach } from '../../finder/mind-reach.ts';
import { type BrowsedFolder, browseMemory } from '../../tools/browse-text.ts';
import { shownText } from '../texts.ts';
import { folderLabel } from './note-line.ts';

const maxLines = 60;
const maxChars = 6000;
const maxDepth = 2;
const maxTitles = 3;
/** One more tells that there are more, and one may be the companion's own thoughts. */
const maxFilesRead = maxTitles + 2;

/** The folders that the agent reads and what each holds, the upper ones first. Those of chats are left out. */
export async function memoryFolderLines(services: Services, agentId: string): Promise<string[]> {
  const reach = mindReach(services, agentId).folders;
  const queue = reach.filter((path) => path && !path.startsWith('chats/')).map((path) => ({ path, depth: 0 }));
  const visited = new Set<string>();
  const times = await services.knowledge.noteTimes().catch(() => undefined);
  const lines: string[] = [];
  let total = 0;
  for (const { path, depth } of queue) {
    if (lines.length >= maxLines) break;
    // Each folder may hold thousands of notes.
    await nextRound();
    const view = visited.has(path)
      ? undefined
      : attempt(() => browseMemory(services, { agentId }, path, { limit: maxFilesRead }, times));
    visited.add(path);
    if (!view) continue;
    if (depth < maxDepth) queue.push(...view.folders.map((folder) => ({ path: folder.path, depth: depth + 1 })));
    const text = folderText(services, view);
    if (!text && view.folders.length === 0) continue;
    const line = services.secrets.redact(`- ${folderLabel(agentId, path)}${text && ` – ${text}`}`);
    total += line.length;
    if (total > maxChars) break;
    lines.push(line);
  }
  return lines;
}

function folderText(services: Services, { description, files }: BrowsedFolder): string {
  if (description) return shownText(services, description, 140);
  const titles = files.slice(0, maxTitles).map(({ title }) => shownText(services, title, 60));
  return files.length > 0 ? `newest: ${titles.join('; ')}${files.length > maxTitles ? ' …' : ''}` : '';
}
