import { computed, signal } from '@preact/signals';
import { isExternalId, lastIdPart } from '../../../common/chats/external-ids.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import { activitiesInChat } from '../../../common/org/activities-in-chat.ts';
import type { LiveActivity, OpenWorkEntry } from '../../../common/records/activity.ts';
import type { Agent, Avatar } from '../../../common/records/agent.ts';
import type { Person } from '../../../common/records/person.ts';
import { byId } from './record-lists.ts';
import { settingsValue } from './settings.ts';
import { SignalMap } from './signal-map.ts';

/** Archived agents included. */
export const agentList = signal<Agent[]>([]);
export const allAgentsById = computed(() => byId(agentList.value));
export const activeAgentList = computed(() => agentList.value.filter(({ archivedAt }) => archivedAt === undefined));
export const activeAgentsById = computed(() => byId(activeAgentList.value));

/** For a view of one agent: it follows that agent alone. */
export const agentRecords = new SignalMap<Agent>();
agentList.subscribe(() => agentRecords.replace(allAgentsById.value));

/** The one archived last stands first. */
export const archivedAgents = computed(() =>
  agentList.value.filter(({ archivedAt }) => archivedAt).sort((a, b) => (b.archivedAt ?? 0) - (a.archivedAt ?? 0)),
);

export const peopleList = signal<Person[]>([]);
export const peopleById = computed(() => byId(peopleList.value));
/** Others lead the company too, and what is set for it counts for them. */
export const isLedTogether = computed(() =>
  peopleList.value.some(
    ({ id, role, status, fromEmployer }) => id !== humanId && role === 'ceo' && status === 'active' && !fromEmployer,
  ),
);

/** The turns that run now, and what others have left running. */
export const liveActivity = signal<LiveActivity[]>([]);
/** The turns that run now. */
export const liveRuns = computed(() => liveActivity.value.filter(({ background }) => !background));
/** What the agents that are not working still have to do. */
export const agentOpenWork = signal<OpenWorkEntry[]>([]);
export const openWorkByAgent = computed(() => new Map(agentOpenWork.value.map((work) => [work.agentId, work])));

const noRuns: readonly LiveActivity[] = [];
/** By chat, so that a turn's progress draws only the rows of its own chats again. */
const chatRuns = new SignalMap<readonly LiveActivity[]>();
const agentRuns = new SignalMap<readonly LiveActivity[]>();
liveRuns.subscribe((runs) => {
  const chatIds = runs.flatMap(({ chats = [] }) => chats);
  chatRuns.replace(new Map(chatIds.map((id) => [id, activitiesInChat(runs, id)])));
  agentRuns.replace(new Map(runs.map(({ agentId }) => [agentId, runs.filter((run) => run.agentId === agentId)])));
});

const openWork = new SignalMap<OpenWorkEntry>();

// Every event about a turn repeats all entries: one that says the same stays the old one.
agentOpenWork.subscribe((entries) => {
  const kept = (entry: OpenWorkEntry, old = openWork.peek(entry.agentId)) =>
    old && JSON.stringify(old) === JSON.stringify(entry) ? old : entry;
  openWork.replace(new Map(entries.map((entry) => [entry.agentId, kept(entry)])));
});

export function openWorkOf(agentId: string): OpenWorkEntry | undefined {
  return openWork.get(agentId);
}

/** The oldest first. */
export function runsInChat(chatId: string): readonly LiveActivity[] {
  return chatRuns.get(chatId) ?? noRuns;
}

/** What agents have left running there, such as a server. */
export function leftInChat(chatId: string): readonly LiveActivity[] {
  const left = liveActivity.value.filter(({ background }) => background);
  return left.length > 0 ? activitiesInChat(left, chatId) : noRuns;
}

export function chatRunAgents(chatId: string): string[] {
  return [...new Set(runsInChat(chatId).map(({ agentId }) => agentId))];
}

export function isAgentWorking(agentId: string): boolean {
  return agentRuns.has(agentId);
}

/** The agent's run that is no part of split work. */
export function mainRunOf(agentId: string): LiveActivity | undefined {
  return agentRuns.get(agentId)?.find((run) => !run.split);
}

/** Whose answer a running turn waits for. */
export function awaitedName({ waitsOn, waitsFor }: LiveActivity): string | undefined {
  return waitsFor && waitsFor !== humanId ? authorName(waitsFor) : (waitsOn ?? waitsFor) && 'you';
}

/** How many parts of its split work run now. */
export function splitRunCount(agentId: string): number {
  return agentRuns.get(agentId)?.filter(({ split }) => split).length ?? 0;
}

/** The name and face of the person at this page. */
export function personIdentity(): { name: string; avatar?: Avatar } {
  const profile = settingsValue.value?.profile;
  const name = profile?.name.trim() || 'You';
  if (profile?.avatarFileId) return { name, avatar: { kind: 'image', value: profile.avatarFileId } };
  const avatar = peopleList.value.find(({ owner }) => owner)?.avatar;
  return { name, avatar: avatar?.value ? avatar : undefined };
}

/** The person's own entry takes the name and face of their profile. */
export function withProfile<Entry extends { id: string; name: string; avatar?: Avatar }>(
  members: readonly Entry[],
): Entry[] {
  const { name, avatar } = personIdentity();
  return members.map((entry) => (entry.id === humanId ? { ...entry, name, avatar: avatar ?? entry.avatar } : entry));
}

export function authorName(id: string): string {
  if (id === humanId) return personIdentity().name;
  if (id === systemId) return 'Tamsel';
  if (isExternalId(id)) return lastIdPart(id) || 'External contact';
  return (agentRecords.get(id) ?? peopleById.value.get(id))?.name ?? 'Former member';
}
