import { callKey } from '../../../common/calls/call-participants.ts';
import { callStateAt } from '../../../common/calls/call-state.ts';
import type { CallRecord, LiveCallState } from '../../../common/records/call.ts';
import { callPeople } from './call-people.ts';
import type { CallTeam } from './hub-needs.ts';

/** How a call begins: the agent that rang or that leads the chat is in, and the others listen. */
export function openState(
  team: CallTeam,
  { conversationId, callId }: { conversationId: string; callId: string },
  record: CallRecord | undefined,
  now: number,
): LiveCallState {
  const agents = team.agentsOf(conversationId);
  const known = (ids: readonly (string | undefined)[]) => agents.map(({ id }) => id).filter((id) => ids.includes(id));
  const present = record?.present?.filter((id) => known([id]).length > 0);
  const lead = present ? (present[0] ?? '') : (known([record?.ring?.by])[0] ?? agents[0]?.id ?? '');
  const isIn = new Set(present ?? [lead, ...known(record?.agents ?? [])]);
  const state: LiveCallState = {
    callId,
    conversationId,
    scope: 'chat',
    state: 'running',
    startedAt: record?.startedAt ?? now,
    lead,
    agents: agents.map(({ id, name }) => ({
      ...{ agentId: id, name, by: 'start', since: now, speaking: false },
      role: isIn.has(id) ? 'in' : 'listening',
    })),
    people: [],
    caption: [],
    media: { leg: 'device', holder: '', transport: 'device-speech' },
    // The state with the highest number counts, also when the call has been elsewhere and came back.
    seq: now,
  };
  return record ? { ...state, ...fromRecord(team, record, state, now) } : state;
}

/** What the live state takes from the record whenever that changes. */
export function fromRecord(
  team: CallTeam,
  record: CallRecord,
  before: LiveCallState,
  now: number,
): Pick<LiveCallState, 'people' | 'state' | 'media'> {
  const people = callPeople(record, team.person(), now);
  const media = { ...before.media, holder: callKey(record) };
  return { people, state: callStateAt(record, now), media };
}
