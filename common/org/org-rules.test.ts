import { expect, test } from 'vitest';
import type { Agent } from '../records/agent.ts';
import { agentRole } from './agent-role.ts';
import { avatarColorIndex, initialsAvatar, nameInitials } from './avatars.ts';
import { chainReaches } from './chain-reaches.ts';
import { defaultAgentName } from './default-agent-name.ts';
import { agentTree } from './reporting-chain.ts';
import { spreadAvatars } from './spread-avatars.ts';

const agent = (id: string, fields: Partial<Agent> = {}) => ({ id, mode: 'general', ...fields }) as Agent;

test.each<[string, Partial<Agent>, Agent[]]>([
  ['manager', { template: 'head' }, []],
  ['manager', { mode: 'manager' }, []],
  ['worker', { template: 'researcher', mode: 'manager' }, []],
  ['manager', {}, [agent('b', { managerId: 'a' })]],
  ['worker', {}, [agent('b', { managerId: 'a', archivedAt: 1 })]],
  ['assistant', { template: 'ceo-assistant' }, [agent('b', { managerId: 'a' })]],
])('a %s: %j', (role, fields, others) => {
  expect(agentRole(agent('a', fields), others)).toBe(role);
});

test('initials, colours and default names are the same on every device', () => {
  expect(['Mara Schmidt-Lange', 'research_bot', '  ', '𝒜da b'].map(nameInitials)).toEqual(['MS', 'RB', '?', '𝒜B']);
  expect(['human', 'a', ''].map(avatarColorIndex)).toEqual([2, 4, 1]);
  expect(defaultAgentName('a', () => false)).toBe('David');
  expect(defaultAgentName('a', (name) => name !== 'Jonas')).toBe('Jonas');
  expect(defaultAgentName('a', () => true)).toBeUndefined();
});

test('a loop of managers stays out of the tree and ends a walk', () => {
  const managers = { a: 'b', b: 'a', c: 'human', d: 'c' };
  const tree = agentTree(Object.entries(managers).map(([id, managerId]) => agent(id, { managerId })));
  expect(tree).toMatchObject([{ agent: { id: 'c' }, reports: [{ agent: { id: 'd' }, reports: [] }] }]);
  expect(chainReaches((id) => (id === 'a' ? 'b' : 'a'), 'a', 'c')).toBe(false);
  expect(['499', '500'].map((target) => chainReaches((id) => String(Number(id) + 1), '0', target))).toEqual([
    true,
    false,
  ]);
});

test('avatars with one first letter get other letters and colours, and the oldest keeps its own', () => {
  const shown = spreadAvatars([
    { id: 'g', name: 'Max', createdAt: 2, avatar: initialsAvatar('g', 'Max') },
    { id: 'a', name: 'Mila', createdAt: 1 },
    { id: 'm', name: 'Mara', createdAt: 3, avatar: { kind: 'initials', value: 'M', color: 1 } },
    { id: 'e', name: 'Mo', avatar: { kind: 'emoji', value: '🦊' } },
  ]);
  expect([...shown].map(([id, { text }]) => [id, text])).toEqual([
    ['a', 'M'],
    ['g', 'Ma'],
    ['m', 'Mr'],
  ]);
  expect(shown.get('a')!.color).toBe(4);
  expect(shown.get('g')!.color).not.toBe(4);
  expect(shown.get('m')!.color).toBe(1);
});
