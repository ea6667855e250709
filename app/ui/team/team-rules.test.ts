import { expect, test } from 'vitest';
import type { AgentPatch } from '../../../common/methods/agents.ts';
import { voicesForAccounts } from '../../../common/models/realtime-voices.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { PersonScopes } from '../../../common/records/person.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Chat } from '../data/chats/chat-store.ts';
import { byId } from '../data/record-lists.ts';
import { withoutPrivate, withPrivate } from './people/person-permissions.tsx';
import { agentPatch, type EditorForm, editorForm } from './profile/editor/editor-form.ts';
import { firstEmoji } from './profile/editor/first-emoji.ts';
import { voiceOptions } from './profile/editor/voice-options.ts';
import { type AgentEntry, agentActivity, agentEntries } from './tree/agent-entries.ts';
import { reportsToDrop, type TeamMembers } from './tree/reports-to-drop.ts';

const outline = (entries: AgentEntry[]): string =>
  entries.map(({ id, reports }) => (reports.length > 0 ? `${id}(${outline(reports)})` : id)).join(' ');

test('every agent stands in the tree once, also in a loop of managers', () => {
  const managers = { a: 'b', b: 'a', c: 'b', self: 'self', lost: 'gone', top: undefined, x: 'top', y: 'top' };
  const agents = Object.entries(managers).map(([id, managerId]) => ({ id, name: id, managerId }));
  expect(outline(agentEntries(agents, agents.toReversed()))).toBe('top(y x) lost self a(b(c))');
});

test('only chats with a person in them count towards an agent, the less the older they are', () => {
  const now = 100 * dayMs;
  const chat = (memberId: string, lastMessageAt?: number, leftAt?: number) =>
    ({
      lastMessageAt,
      members: [
        { kind: 'agent', memberId },
        { kind: 'human', memberId: 'human', leftAt },
      ],
    }) as Chat;
  const chats = [chat('a', now), chat('a', now + 5), chat('b', now - 30 * dayMs), chat('c'), chat('d', now, 1)];
  expect(Object.fromEntries(agentActivity(chats, now))).toEqual({ a: 2, b: Math.exp(-1) });
});

const members: TeamMembers = {
  agents: byId([{ id: 'top' }, { id: 'mid', managerId: 'top' }, { id: 'low', managerId: 'mid' }]),
  people: byId([
    { id: 'human', owner: true },
    { id: 'ann', owner: false, managerId: 'mid' },
    { id: 'boss', owner: false, fromEmployer: true as const },
  ]),
};

test.each([
  ['low', 'top', { agentId: 'low', managerId: 'top' }],
  ['ann', 'low', { agentId: 'low', managerId: 'ann' }],
  ['human', 'mid', { agentId: 'mid', managerId: null }],
  ['top', 'human', undefined],
  ['low', 'mid', undefined],
  ['mid', 'mid', undefined],
  ['top', 'low', undefined],
  ['top', 'ann', undefined],
  ['ann', 'human', undefined],
  ['low', 'boss', undefined],
  ['low', 'archived', undefined],
])('%s dropped on %s', (source, target, drop) => {
  expect(reportsToDrop(source, target, members)).toEqual(drop);
});

const scout = {
  name: 'Scout',
  role: 'Finds',
  avatar: { kind: 'initials', value: 'S', color: 1 },
  voice: { name: 'ash', speed: 2 },
} as Agent;
const meanwhile = {
  name: 'Other',
  role: 'Leads',
  avatar: { kind: 'image', value: 'portrait' },
  voice: { name: 'Kore' },
} as Agent;

test.each<[Partial<EditorForm>, Agent, AgentPatch]>([
  [{ name: ' Market  Scout ' }, scout, { name: 'Market Scout' }],
  [
    { name: 'Ann Lee', avatar: { ...scout.avatar, color: 4 } },
    scout,
    { name: 'Ann Lee', avatar: { kind: 'initials', value: 'AL', color: 4 } },
  ],
  [
    { role: ' ', instructions: '', voice: 'sage' },
    scout,
    { role: '', instructions: '', voice: { name: 'sage', speed: 2 } },
  ],
  [{ instructions: 'New' }, meanwhile, { instructions: 'New' }],
])('the form with %j saves only that', (typed, current, patch) => {
  const opened = editorForm(scout, 'Old');
  expect(agentPatch(current, opened, { ...opened, ...typed })).toEqual(patch);
});

test('an emoji is taken only from the start of a text', () => {
  expect(['a🙂', ' 🇸🇪x', '1️⃣', '1', ''].map(firstEmoji)).toEqual([undefined, '🇸🇪', '1️⃣', undefined, undefined]);
});

test('a voice that is not offered stands first, and one in other capitals is not listed twice', () => {
  const offered = voicesForAccounts([{ provider: 'google', enabled: false }]);
  const firstAndCount = (current: string) => [
    voiceOptions(offered, current)[0]?.label,
    voiceOptions(offered, current).length,
  ];
  expect(['Odd', 'kore', 'ASH'].map(firstAndCount)).toEqual([
    ['Odd', 11],
    ['Kore · high voice', 11],
    ['Cedar · deep voice', 10],
  ]);
});

test('private agents come and go alone, whatever else somebody was given', () => {
  const spaces = [
    { id: 'a', kind: 'company' },
    { id: 'b', kind: 'brand' },
    { id: 'p', kind: 'private' },
  ] as const;
  const cases: [PersonScopes['spaces'], PersonScopes['spaces']][] = [
    ['allButPrivate', 'all'],
    [['b'], ['b', 'p']],
  ];
  for (const [without, all] of cases)
    expect([withPrivate(without, spaces), withoutPrivate(all, spaces)]).toEqual([all, without]);
});
