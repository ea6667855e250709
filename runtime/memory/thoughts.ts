import { attempt } from '../../common/attempt.ts';
import type { Agent } from '../../common/records/agent.ts';
import { ownersMark } from '../../common/records/note-marks.ts';
import { oneLine } from '../../common/text/cut-text.ts';
import { localDate } from '../../common/time/local-time.ts';
import type { Turns } from '../../machine/in-turns.ts';
import { guarded } from '../../machine/log/log.ts';
import { besideTurns, homeNoteReader, isToldAtHome } from '../models/home/home-notes.ts';
import type { Services } from '../services.ts';
import { folderFor, noteId } from '../storage/memory-paths.ts';
import { personZone } from '../storage/person-zone.ts';
import { ownSource } from './words/said-by.ts';

// The companion's own keyword notes about the agent it sits beside: one memory note for each agent.

const maxLines = 200;
const ownThoughts = ownSource('subconscious', [ownersMark]);
const maxNewLines = 5;
const description = 'My own keyword notes as the subconscious: what I noticed and want to look at again.';

export function thoughtsPath(agentId: string, isHome = false): string {
  return `${folderFor(`agents/${agentId}`, isHome)}/thoughts.md`;
}

export function isThoughtsPath(path: string): boolean {
  return /^agents\/[^/]+\/(?:at-home\/)?thoughts\.md$/i.test(path);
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

  const path = thoughtsPath(agent.id, isToldAtHome(services, besideTurns(agent.id)));
  const kept = thoughtLines(services, path);
  const known = new Set(kept.map(thoughtOf));
  const fresh = [...new Set(thoughts)].filter((thought) => !known.has(thought));
  if (fresh.length === 0) return 0;

  const day = attempt(() => `${localDate(clock.now(), personZone(services))}: `) ?? '';
  knowledge.memoryWrite({
    path,
    title: `Thoughts of ${agent.name}'s subconscious`,
    description,
    text: [...kept, ...fresh.map((thought) => `- ${day}${thought}`)].slice(-maxLines).join('\n'),
    source: ownThoughts,
    validTo: 'never',
    by: 'subconscious',
  });
  return fresh.length;
}

export function newestThoughts(services: Services, agentId: string, count = 12): string {
  const mayRead = homeNoteReader(services, besideTurns(agentId));
  const lines = () => thoughtFiles(agentId).flatMap((path) => (mayRead(path) ? thoughtLines(services, path) : []));
  return attempt(() => lines().slice(-count).join('\n')) ?? '';
}

/** Takes the thoughts that pass the test out of every agent's file, and the older versions that hold one. */
export function* forgetThoughts(services: Services, test: (thought: string) => boolean): Turns<void> {
  const { agents, log } = services;
  for (const path of agents.list({ includeArchived: true }).flatMap(({ id }) => thoughtFiles(id))) {
    guarded(log, "forget: the companions' thoughts were not cleared", () => forgetThoughtsIn(services, path, test));
    yield;
  }
}

function forgetThoughtsIn({ knowledge }: Services, path: string, test: (thought: string) => boolean): void {
  const versions = () => knowledge.history(noteId(path));
  const lines = new Set(versions().flatMap(({ body }) => body.split('\n')));
  const gone = new Set([...lines].filter((line) => test(thoughtOf(line))));
  if (gone.size === 0) return;

  const note = knowledge.memoryRead(path);
  const text = note?.text
    .split('\n')
    .filter((line) => !gone.has(line))
    .join('\n');
  if (note && text?.trim())
    knowledge.memoryWrite({ path, title: note.title, text, source: note.source ?? ownThoughts, validTo: 'as before' });
  else knowledge.memoryForget(path);
  const holding = versions().filter(({ body }) => body.split('\n').some((line) => gone.has(line)));
  knowledge.purgeVersions(holding.map(({ id }) => id));
}

function thoughtOf(line: string): string {
  return line.replace(/^- (\d{4}-\d\d-\d\d: )?/, '');
}

function thoughtFiles(agentId: string): string[] {
  return [thoughtsPath(agentId), thoughtsPath(agentId, true)];
}

function thoughtLines({ knowledge }: Services, path: string): string[] {
  const text = knowledge.memoryRead(path)?.text ?? '';
  return text.split('\n').filter((line) => line.startsWith('- '));
}
