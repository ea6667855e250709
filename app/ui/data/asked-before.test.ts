import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Agent } from '../../../common/records/agent.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { SessionInfo } from '../../../common/records/session-info.ts';
import type { Task } from '../../../common/records/task.ts';
import { answerAsk, askRequest } from '../controls/layers/ask.ts';
import { chatMenu } from '../conversation/chat-menu/chat-menu.ts';
import { messageMenu } from '../conversation/chat-view/message-list/message-row/tools/message-menu.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { session } from '../foundation/link/session.ts';
import { taskMenu } from '../tasks/actions/task-menu.ts';
import { agentMenu } from '../team/menus/agent-menu.ts';
import { archiveAgent } from '../team/menus/change-agent.ts';
import type { Line } from './lines/line.ts';
import { forgetNote } from './memory/forget-note.ts';
import { agentList } from './organisation.ts';
import { putTask, removeTask } from './tasks/task-store.ts';

beforeEach(() => {
  const includes = (method: string) => method !== 'schedules.list';
  session.value = { kind: 'owner', allowedMethods: { includes } } as unknown as SessionInfo;
});
afterEach(() => {
  session.value = null;
});

const asks = async (press: () => unknown) => {
  void press();
  await expect.poll(() => askRequest.value).toBeDefined();
  const { title, body = '', note = '' } = askRequest.value!;
  answerAsk(undefined);
  return [title, body, note].join(' ').trim();
};

const own = { id: 'x', createdAt: 0, settings: {}, members: [], ledger: {}, unread: 0, openTasks: 0 };
const task = { ...own, title: 'Kiln', kind: 'quest', status: 'open', assigneeKind: 'agent', assigneeId: 'mara' };
const line = { ...own, body: 'Kiln', attachments: [], authorId: 'human', authorKind: 'human', kind: 'text' };

test('what is taken away from a list is named in the question before', async () => {
  vi.spyOn(rpc, 'call').mockResolvedValue([]);
  onTestFinished(() => void vi.restoreAllMocks());
  const menus = {
    chat: chatMenu({ ...own, title: 'Kiln' } as unknown as ChatSummary),
    task: taskMenu(task as unknown as Task),
    agent: agentMenu({ ...own, name: 'Kiln', status: 'idle' } as unknown as Agent),
    message: messageMenu(
      { ...line, state: 'final', mentions: [], meta: {} } as unknown as Line,
      { touch: true } as Parameters<typeof messageMenu>[1],
      { edit() {} },
    ),
  };
  const takesAway = /^(Archive|Delete|Drop)$/;
  const asked: Record<string, string> = {};
  for (const [of, menu] of Object.entries(menus))
    for (const { label, onSelect } of menu.flatMap(({ items }) => items))
      if (takesAway.test(label)) asked[`${of}: ${label}`] = await asks(onSelect);
  asked['memory: Forget'] = await asks(() => forgetNote({ id: 'x', title: 'Kiln' }));
  const wanted = Object.keys(asked).map((of) => [of, expect.stringContaining('Kiln')]);
  expect(asked).toEqual(Object.fromEntries(wanted));
  expect(wanted.length).toBe(7);
});

test.each([
  [
    [{ id: 'boss', name: 'Vera', mode: 'manager' }],
    'Vera takes over its open tasks. New mail in Orders then wakes another of your agents (Settings › Apps).',
  ],
  [[], 'Its open tasks wait for you. New mail in Orders then wakes nobody (Settings › Apps).'],
])('whoever archives an agent reads what becomes of its work: %j', async (others, text) => {
  const mara = { ...own, id: 'mara', name: 'Mara', status: 'idle', managerId: 'boss' } as unknown as Agent;
  vi.spyOn(rpc, 'call').mockResolvedValue([{ name: 'Orders', newMailWakes: 'mara' }, { name: 'Shop' }]);
  agentList.value = [mara, ...(others as Agent[])];
  putTask(task as unknown as Parameters<typeof putTask>[0]);
  onTestFinished(() => {
    vi.restoreAllMocks();
    agentList.value = [];
    removeTask(task.id);
  });
  expect(await asks(() => archiveAgent(mara))).toContain(text);
});
