import type { LiveCallState } from '../../../../common/records/call.ts';

interface FloorRow {
  agentId: string;
  name: string;
  about: string;
}

/** Who speaks next, and who would like to. Whoever speaks already is neither. */
export function floorRows({ agents, floor }: Pick<LiveCallState, 'agents' | 'floor'>) {
  const speaker = agents.find(({ speaking }) => speaking)?.agentId;
  const row = ({ agentId, about }: { agentId: string; about: string }): FloorRow => ({
    agentId,
    about,
    name: agents.find((agent) => agent.agentId === agentId)?.name ?? agentId,
  });
  const waits = ({ agentId }: { agentId: string }) => agentId !== speaker;
  return {
    next: floor?.next && waits(floor.next) ? row(floor.next) : undefined,
    wanting: (floor?.queue ?? []).filter(waits).map(row),
  };
}
