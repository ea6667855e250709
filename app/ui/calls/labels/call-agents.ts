// The agents and people of a running call, as its screens name them.
import type { CallRole, LiveCallAgent, LiveCallState } from '../../../../common/records/call.ts';

type WithAgents = Pick<LiveCallState, 'agents'>;

const withRole = ({ agents }: WithAgents, wanted: CallRole) => agents.filter(({ role }) => role === wanted);
const oldestFirst = (a: LiveCallAgent, b: LiveCallAgent) => a.since - b.since;

/** The lead comes first. */
export function agentsIn(state: Pick<LiveCallState, 'agents' | 'lead'>): LiveCallAgent[] {
  const isLead = ({ agentId }: LiveCallAgent) => Number(agentId === state.lead);
  return withRole(state, 'in').sort((a, b) => isLead(b) - isLead(a) || oldestFirst(a, b));
}

/** No agent hears them. */
export function isAmongPeople({ agents }: WithAgents): boolean {
  return agents.every(({ role }) => role === 'out');
}

export function agentsListening(state: WithAgents): LiveCallAgent[] {
  return withRole(state, 'listening').sort((a, b) => a.name.localeCompare(b.name));
}

export function agentsKnocking(state: WithAgents): LiveCallAgent[] {
  return withRole(state, 'knocking').sort(oldestFirst);
}

/** "Listening: Ava, Ben +2" */
export function listeningLine(state: WithAgents, max = 2): string | undefined {
  return namesWithRest(
    'Listening',
    agentsListening(state).map(({ name }) => name),
    max,
  );
}

export function namesWithRest(title: string, names: readonly string[], max: number): string | undefined {
  const rest = names.length - max;
  return names.length > 0 ? `${title}: ${names.slice(0, max).join(', ')}${rest > 0 ? ` +${rest}` : ''}` : undefined;
}

/** `before` is what it did when its work was put on hold. */
export function agentWorkLabel({ held, doing, working }: LiveCallAgent, before = doing): string {
  if (held) return before ? `on hold (was: ${before})` : 'on hold';
  return doing || (working ? 'working' : 'idle');
}

interface Wish {
  label: string;
  /** Missing where a tap does nothing. */
  tap?: 'in' | 'invite';
}

/** What can be done with somebody who may be added to the call. */
export function rosterLabel(
  { people, agents }: Pick<LiveCallState, 'agents' | 'people'>,
  { kind, id }: { kind: 'person' | 'agent'; id: string },
  ringable: ReadonlySet<string>,
): Wish {
  if (kind === 'person') {
    const state = people.find((person) => person.id === id)?.state;
    if (state === 'in') return { label: 'In the call' };
    if (state === 'ringing') return { label: 'Ringing…' };
    return ringable.has(id) ? { label: 'Ring', tap: 'invite' } : { label: 'Not in this chat' };
  }
  const role = agents.find(({ agentId }) => agentId === id)?.role;
  if (role === 'in') return { label: 'In the call' };
  if (role === 'knocking') return { label: 'Let in', tap: 'in' };
  return role === 'listening' ? { label: 'Bring in', tap: 'in' } : { label: 'Add', tap: 'invite' };
}
