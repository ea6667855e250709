import { computed } from '@preact/signals';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { hasJoined } from '../../../common/records/person.ts';
import { chatList } from '../data/chats/chat-store.ts';
import { ownAgentList } from '../data/company-pcs.ts';
import { spaceList } from '../data/lists.ts';
import { activeAgentList, peopleList, withProfile } from '../data/organisation.ts';
import { byId } from '../data/record-lists.ts';
import { steadyList } from '../data/steady-list.ts';
import { isAllowed, session } from '../foundation/link/session.ts';
import { pageNow } from '../foundation/minute-clock.ts';
import { peopleTree } from './people-tree.ts';
import type { PlacedAgent } from './tree/agent-entries.ts';
import { agentActivity, agentEntries, byName, isPlacedAlike } from './tree/agent-entries.ts';
import type { TeamMembers } from './tree/reports-to-drop.ts';

export const visiblePeople = computed(() =>
  withProfile(peopleList.value.filter(({ status }) => status !== 'revoked' || isAllowed('people.save'))),
);

export const invitedPeople = computed(() =>
  isAllowed('people.save') ? visiblePeople.value.filter((person) => !hasJoined(person) && !person.fromEmployer) : [],
);

/** Colleagues know the owner by another id than the owner does. */
export const ownerAsSeen = computed(
  () => peopleList.value.find(({ owner }) => owner)?.id ?? (session.value?.kind === 'person' ? ownerEntryId : humanId),
);

/** The person to whom an agent without a manager reports. */
export function leaderOf(agent: Agent): string {
  return agent.ofCompany ? ownerEntryId : ownerAsSeen.value;
}

/** An archived space counts as none. */
export const openSpaces = computed(() => byId(spaceList.items.value.filter(({ archivedAt }) => !archivedAt)));

// The tree is built again only when somebody's place in it changes. All else reaches one row, by `agentRecords`.
const placedAgents = steadyList<PlacedAgent>(() => activeAgentList.value, isPlacedAlike);
const namedAgents = computed(() => placedAgents.value.toSorted(byName));
/** Without the rooms of tasks: a PC's page has those that changed since it opened, a phone's has all. */
const activityScores = computed(() =>
  agentActivity(
    chatList.value.filter(({ task }) => !task),
    pageNow(),
  ),
);
const rankedAgents = steadyList(() => {
  const scores = activityScores.value;
  return namedAgents.value.toSorted((a, b) => (scores.get(b.id) ?? 0) - (scores.get(a.id) ?? 0));
});

export const teamTree = computed(() =>
  peopleTree(visiblePeople.value.filter(hasJoined), agentEntries(placedAgents.value, rankedAgents.value)),
);

export const hasAgents = computed(() => placedAgents.value.length > 0);

export function teamMembers(): TeamMembers {
  return { agents: byId(ownAgentList.value), people: byId(visiblePeople.value) };
}
