import type { Services } from '../services.ts';

const namespace = 'repair_notes';
const maxNotes = 8;
const maxKept = 6;

export function repairNotesOf(services: Pick<Services, 'kv'>, agentId: string, thread: string): string[] {
  const stored = services.kv.get(namespace, keyOf(agentId, thread));
  return Array.isArray(stored) && stored.every((note) => typeof note === 'string') ? stored : [];
}

/** What went wrong with an agent's output, kept for its next turn. Beyond the limit, the first notes stay. */
export function addRepairNotes(
  services: Pick<Services, 'clock' | 'kv'>,
  agentId: string,
  thread: string,
  notes: readonly string[],
): void {
  if (notes.length > 0)
    save(
      services,
      agentId,
      thread,
      [...new Set([...repairNotesOf(services, agentId, thread), ...notes])].slice(0, maxNotes),
    );
}

/** For what must not get lost, such as the words of a call: the oldest notes make room for it. */
export function keepRepairNote(services: Services, agentId: string, thread: string, note: string): void {
  const others = repairNotesOf(services, agentId, thread).filter((other) => other !== note);
  save(services, agentId, thread, [...others, note].slice(-maxKept));
}

/** For the end of the turn that read them: a turn that is cut off leaves them to the next. */
export function forgetRepairNotes(services: Services, agentId: string, thread: string, read: readonly string[]): void {
  if (read.length > 0)
    save(
      services,
      agentId,
      thread,
      repairNotesOf(services, agentId, thread).filter((note) => !read.includes(note)),
    );
}

function save(services: Pick<Services, 'clock' | 'kv'>, agentId: string, thread: string, notes: string[]): void {
  if (notes.length > 0) services.kv.set(namespace, keyOf(agentId, thread), notes, services.clock.now());
  else services.kv.delete(namespace, keyOf(agentId, thread));
}

function keyOf(agentId: string, thread: string): string {
  return `${agentId}:${thread}`;
}
