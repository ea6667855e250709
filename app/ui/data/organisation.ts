import { computed, signal } from '@preact/signals';
import { isExternalId, lastIdPart } from '../../../common/chats/external-ids.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import { activitiesInChat } from '../../../common/org/activities-in-chat.ts';
import type { LiveActivity, OpenWorkEntry } from '../../../common/records/activity.ts';
import type { Agent, Avatar } from '../../../common/records/agent.ts';
import type { Person } from '../../../common/records/person.ts';
import { byId } from './record-lists.ts';
import { settingsValue } from './settings.ts';

/** Archived agents included. */
export const agentList = signal<Agent[]>([]);
export const allAgentsById = computed(() => byId(agentList.value));
export const activeAgentList = computed(() => agentList.value.filter(({ archivedAt }) => archivedAt === undefined));
export const activeAgentsById = computed(() => byId(activeAgentList.value));

export const peopleList = signal<Person[]>([]);
export const peopleById = computed(() => byId(peopleList.value));

/** The turns that run now. */
export const liveRuns = signal<LiveActivity[]>([]);
/** What the agents that are not working still have to do. */
export const agentOpenWork = signal<OpenWorkEntry[]>([]);

export function runsInChat(chatId: string): LiveActivity[] {
  return activitiesInChat(liveRuns.value, chatId);
}

/** The name and face of the person at this page. */
export function personIdentity(): { name: string; avatar?: Avatar } {
  const profile = settingsValue.value?.profile;
  const name = profile?.name.trim() || 'You';
  if (profile?.avatarFileId) return { name, avatar: { kind: 'image', value: profile.avatarFileId } };
  const avatar = peopleList.value.find(({ owner }) => owner)?.avatar;
  return { name, avatar: avatar?.value ? avatar : undefined };
}

export function authorName(id: string): string {
  if (id === humanId) return personIdentity().name;
  if (id === systemId) return 'Tamsel';
  if (isExternalId(id)) return lastIdPart(id) || 'External contact';
  return (allAgentsById.value.get(id) ?? peopleById.value.get(id))?.name ?? 'Former member';
}
