import { afterEach, expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { DeviceView } from '../../../common/records/device.ts';
import type { Person } from '../../../common/records/person.ts';
import type { SessionInfo } from '../../../common/records/session-info.ts';
import type { Task } from '../../../common/records/task.ts';
import type { MenuSection } from '../controls/menus/menu-sections.ts';
import { chatMenu } from '../conversation/chat-menu/chat-menu.ts';
import { session } from '../foundation/link/session.ts';
import { assignTargets } from '../tasks/actions/give-targets.ts';
import { taskMenu } from '../tasks/actions/task-menu.ts';
import { agentMenu } from '../team/menus/agent-menu.ts';
import { personMenu } from '../team/menus/person-menu.ts';
import { chatsById } from './chats/chat-store.ts';
import { deviceList } from './devices.ts';
import { agentList, peopleList } from './organisation.ts';

// What a member's PC offers for a record of the company, beside what it offers for the person's own. A new item fails here
// until it is decided, as it does not compile without its deed.
const chatItems = {
  both: ['Pin', 'Mute', 'Put under…', 'Export', 'Archive'],
  own: ['Rename…', 'Change image…', 'Delete'],
  companys: ['Leave'],
};
const todoItems = {
  both: ['Later', 'Send to team', 'Important', 'Rename…', 'Undo last change'],
  own: ['Repeat', 'Show as', 'Only me', 'Remove'],
  companys: [],
};
const changesOfAgent = ['Duplicate…', 'Change reports-to…', 'Move under…', 'Export', 'Pause', 'Archive'];
const browsing = ['Browser', 'Open in side pane'];
const agentItems = { both: ['Message'], own: [...browsing, 'Connect Telegram…', ...changesOfAgent], companys: [] };
// It works on the member's own PC.
const agentHereItems = { ...agentItems, both: ['Message', ...browsing], own: ['Connect Telegram…', ...changesOfAgent] };
const personItems = { both: ['Message'], own: ['Edit', 'Devices and chats', 'Remove access'], companys: [] };
const taskItems = { both: ['Rename…', 'Give to…', 'Done', 'Drop'], own: ['Delete'], companys: [] };

const pc = { kind: 'pc', status: 'online' };
const pcs = [
  { ...pc, id: 'anns', self: true },
  { ...pc, id: 'danas', ofFirm: true },
] as DeviceView[];

afterEach(() => {
  session.value = null;
  chatsById.replace(new Map());
  for (const list of [deviceList.items, agentList, peopleList]) list.value = [];
});

const labels = (menu: MenuSection[]) =>
  menu.flatMap(({ title, items }) => (title && items.length > 0 ? title : items.map(({ label }) => label)));

test('the menus on a member’s PC offer for a record of the company what the member may do with it', () => {
  session.value = { kind: 'owner', allowedMethods: { includes: () => true } } as unknown as SessionInfo;
  agentList.value = [
    { id: 'otto', name: 'Otto' },
    { id: 'mara', name: 'Mara', ofCompany: true },
  ] as Agent[];
  const member = (memberId: string) => ({ memberId, kind: 'human', role: 'member', readSeq: 0, joinedAt: 0 });
  const chat = { id: 'a', title: 'Launch', settings: {}, members: [humanId, 'owner'].map(member), createdBy: 'owner' };
  const shown = { ...chat, pinned: false, unread: 0, openTasks: 0, createdAt: 0 } as unknown as ChatSummary;
  chatsById.replace(new Map([shown, { ...shown, id: 'b' }].map((one) => [one.id, one])));
  const task = { id: 't', kind: 'todo', status: 'open', assigneeKind: 'human', createdBy: humanId, priority: 0 };
  const ledger = { changes: [{ id: 'c', by: humanId, at: Date.now(), before: {}, after: {} }] };
  const todo = { ...task, ledger, title: 'Print' } as unknown as Task;
  const agents = { ...todo, assigneeKind: 'agent', assigneeId: 'mara', kind: 'quest', ledger: {} } as Task;

  const offers = <Shown extends object>(
    menu: (record: Shown) => MenuSection[],
    record: Shown,
    asCompanys: object = { ofCompany: true },
  ) => {
    const [own, companys] = [labels(menu(record)), labels(menu({ ...record, ...asCompanys }))];
    return {
      both: own.filter((label) => companys.includes(label)),
      own: own.filter((label) => !companys.includes(label)),
      companys: companys.filter((label) => !own.includes(label)),
    };
  };
  expect(offers(chatMenu, shown)).toEqual(chatItems);
  expect(offers(taskMenu, todo)).toEqual(todoItems);
  expect(offers(taskMenu, agents)).toEqual(taskItems);

  deviceList.items.value = pcs;
  const agent = { id: 'mara', name: 'Mara', status: 'idle' } as Agent;
  expect(offers(agentMenu, agent, { ofCompany: true, deviceId: 'danas' })).toEqual(agentItems);
  expect(offers(agentMenu, agent)).toEqual(agentHereItems);
  const person = { id: 'eva', name: 'Eva', status: 'active' } as Person;
  expect(offers(personMenu, person, { fromEmployer: true })).toEqual(personItems);
});

test('on a member’s PC, each side’s tasks are given to that side’s agents and people', () => {
  deviceList.items.value = pcs;
  agentList.value = [
    { id: 'otto', name: 'Otto' },
    { id: 'mara', name: 'Mara', ofCompany: true },
  ] as Agent[];
  const person = { status: 'active', owner: false };
  peopleList.value = [
    { ...person, id: 'human', name: 'Kim', owner: true },
    { ...person, id: 'eva', name: 'Eva' },
    { ...person, id: 'bob', name: 'Bob', fromEmployer: true },
    { ...person, id: 'owner', name: 'Dana', fromEmployer: true },
  ] as Person[];
  const targets = (task: Partial<Task>) => {
    const { agents, people } = assignTargets(task as Task);
    return [...agents, ...people].map(({ name }) => name);
  };
  expect([targets({}), targets({ ofCompany: true })]).toEqual([
    ['Otto', 'Eva'],
    ['Mara', 'Bob', 'Dana'],
  ]);
  session.value = { allowedMethods: [] as string[], person: { scopes: { assignAgents: false } } } as SessionInfo;
  expect(targets({})).toEqual(['Eva']);
});
