import type { Agent } from '../../../../common/records/agent.ts';
import type { Space } from '../../../../common/records/space.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { byId } from '../../data/record-lists.ts';

/** What decides where an agent stands in the tree, which is built again when any of it changes. */
const placeFields = ['id', 'name', 'managerId', 'spaceId'] as const;

export type PlacedAgent = Pick<Agent, (typeof placeFields)[number]>;

export interface AgentEntry extends PlacedAgent {
  reports: AgentEntry[];
}

const fadeMs = 30 * dayMs;
const names = new Intl.Collator();

export function isPlacedAlike(a: PlacedAgent, b: PlacedAgent): boolean {
  return placeFields.every((field) => a[field] === b[field]);
}

export function byName(a: { name: string }, b: { name: string }): number {
  return names.compare(a.name, b.name);
}

/** By agent: how much people have to do with it. Every chat with a person counts, the less the longer it is quiet. */
export function agentActivity(
  chats: readonly Pick<Chat, 'members' | 'lastMessageAt'>[],
  now: number,
): Map<string, number> {
  const scores = new Map<string, number>();
  for (const { members, lastMessageAt } of chats) {
    const present = members.filter(({ leftAt }) => leftAt === undefined);
    if (lastMessageAt === undefined || !present.some(({ kind }) => kind === 'human')) continue;
    const weight = Math.exp(-Math.max(0, now - lastMessageAt) / fadeMs);
    for (const { kind, memberId } of present)
      if (kind === 'agent') scores.set(memberId, (scores.get(memberId) ?? 0) + weight);
  }
  return scores;
}

/** Each agent once, every level in the order of `ranked`. Of a loop of managers, the first in `agents` is the root. */
export function agentEntries(agents: readonly PlacedAgent[], ranked: readonly PlacedAgent[]): AgentEntry[] {
  const reportsOf = new Map(ranked.map(({ id }): [string, PlacedAgent[]] => [id, []]));
  for (const agent of ranked) reportsOf.get(agent.managerId ?? '')?.push(agent);
  const placed = new Set<string>();
  function place({ id, name, managerId, spaceId }: PlacedAgent): AgentEntry[] {
    if (placed.has(id)) return [];
    placed.add(id);
    return [{ id, name, managerId, spaceId, reports: reportsOf.get(id)?.flatMap(place) ?? [] }];
  }
  const unmanaged = agents.filter(({ id, managerId = '' }) => managerId === id || !reportsOf.has(managerId));
  const roots = byId([...unmanaged, ...agents].flatMap(place));
  return ranked.flatMap(({ id }) => roots.get(id) ?? []);
}

/** Everybody below, at every level. */
export function teamSize({ reports }: AgentEntry): number {
  return reports.reduce((sum, report) => sum + 1 + teamSize(report), 0);
}

/** The agents without a space first; no group is empty. */
export function groupBySpace(entries: readonly AgentEntry[], spaces: ReadonlyMap<string, Space>) {
  const sorted = [...spaces.values()].sort((a, b) => a.sort - b.sort || byName(a, b));
  return [undefined, ...sorted]
    .map((space) => ({ space, entries: entries.filter(({ spaceId = '' }) => spaces.get(spaceId) === space) }))
    .filter((group) => group.entries.length > 0);
}
