import { attempt } from '../../common/attempt.ts';
import type { Agent } from '../../common/records/agent.ts';
import { ownersMark } from '../../common/records/note-marks.ts';
import { oneLine } from '../../common/text/cut-text.ts';
import { localDate } from '../../common/time/local-time.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';
import { noteId } from './folder/memory-paths.ts';
import { ownSource } from './words/said-by.ts';

// The companion's own keyword notes about the agent it sits beside: one memory note for each agent.

const maxLines = 200;
const ownThoughts = ownSource('subconscious', [ownersMark]);
const maxNewLines = 5;
const description = 'My own keyword notes as the subconscious: what I noticed and want to look at again.';

export function thoughtsPath(agentId: string): string {
  return `agents/${agentId}/thoughts.md`;
}

export function isThoughtsPath(path: string): boolean {
  return /^agents\/[^/]+\/thoughts\.md$/i.test(path);
}

/** Gives the number of lines added; nothing when the text holds no line. */
export function keepThoughts(services: Services, agent: Pick<Agent, 'id' | 'name'>, text: string): number | undefined {
  const { secrets, knowledge, clock } = services;
  // Masked whole first: a secret may span lines, or begin with dashes.
  const thoughts = secrets
    .redact(text)
    .split(/[\r\n]/)
    .map((line) => secrets.redact(oneLine(line.replace(/^[-*\s]+/, ''))))
    .filter(Boolean)
    .slice(0, maxNewLines);
  if (thoughts.length === 0) return undefined;

  const kept = thoughtLines(services, agent.id);
  const known = new Set(kept.map(thoughtOf));
  const fresh = [...new Set(thoughts)].filter((thought) => !known.has(thought));
  if (fresh.length === 0) return 0;

  const day = attempt(() => `${localDate(clock.now(), personZone(services))}: `) ?? '';
  knowledge.memoryWrite({
    path: thoughtsPath(agent.id),
    title: `Thoughts of ${agent.name}'s subconscious`,
    description,
    text: [...kept, ...fresh.map((thought) => `- ${day}${thought}`)].slice(-maxLines).join('\n'),
    source: ownThoughts,
    by: 'subconscious',
  });
  return fresh.length;
}

export function newestThoughts(services: Services, agentId: string, count = 12): string {
  return attempt(() => thoughtLines(services, agentId).slice(-count).join('\n')) ?? '';
}

/** Takes the thoughts that pass the test out of every agent's file, and the older versions that hold one. */
export function forgetThoughts({ knowledge, agents }: Services, test: (thought: string) => boolean): void {
  for (const { id: agentId } of agents.list({ includeArchived: true })) {
    const path = thoughtsPath(agentId);
    const versions = () => knowledge.history(noteId(path));
    const lines = new Set(versions().flatMap(({ body }) => body.split('\n')));
    const gone = new Set([...lines].filter((line) => test(thoughtOf(line))));
    if (gone.size === 0) continue;

    const note = knowledge.memoryRead(path);
    const text = note?.text
      .split('\n')
      .filter((line) => !gone.has(line))
      .join('\n');
    if (note && text?.trim())
      knowledge.memoryWrite({ path, title: note.title, text, source: note.source ?? ownThoughts });
    else knowledge.memoryForget(path);
    const holding = versions().filter(({ body }) => body.split('\n').some((line) => gone.has(line)));
    knowledge.purgeVersions(holding.map(({ id }) => id));
  }
}

function thoughtOf(line: string): string {
  return line.replace(/^- (\d{4}-\d\d-\d\d: )?/, '');
}

function thoughtLines({ knowledge }: Services, agentId: string): string[] {
  const text = knowledge.memoryRead(thoughtsPath(agentId))?.text ?? '';
  return text.split('\n').filter((line) => line.startsWith('- '));
}
