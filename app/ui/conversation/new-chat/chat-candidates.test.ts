import { afterEach, expect, test } from 'vitest';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { agentList, peopleList } from '../../data/organisation.ts';
import { joinCandidates } from './chat-candidates.ts';

afterEach(() => {
  for (const list of [agentList, peopleList]) list.value = [];
});

test('on a member’s PC, those of the company and those of the member alone do not meet in a chat', () => {
  agentList.value = [
    { id: 'own', name: 'Manager', role: 'Plans' },
    { id: 'theirs', name: 'Manager', role: 'Plans', ofCompany: true },
  ] as Agent[];
  peopleList.value = [
    { id: 'per_bob', name: 'Bob', title: 'Driver', status: 'active', fromEmployer: true },
  ] as Person[];
  const offered = (members: string[], ofCompany?: true) =>
    joinCandidates({ members: members.map((memberId) => ({ memberId })), ofCompany } as Chat, '').map(
      ({ name, line }) => `${name}, ${line}`,
    );
  const [bob, own, companys] = ['Bob, Driver', 'Manager, Plans', 'Manager, Company · Plans'];
  expect(offered(['human'])).toEqual([own]);
  expect(offered(['human', 'own'])).toEqual([]);
  expect(offered(['human', 'per_bob'])).toEqual([companys]);
  expect(offered(['human'], true)).toEqual([bob, companys]);
});
