import { afterEach, expect, test } from 'vitest';
import type { Agent } from '../../../common/records/agent.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { SessionInfo } from '../../../common/records/session-info.ts';
import type { Task } from '../../../common/records/task.ts';
import { answerAsk, askRequest } from '../controls/layers/ask.ts';
import { chatMenu } from '../conversation/chat-menu/chat-menu.ts';
import { messageMenu } from '../conversation/chat-view/message-list/message-row/tools/message-menu.ts';
import { session } from '../foundation/link/session.ts';
import { taskMenu } from '../tasks/actions/task-menu.ts';
import { agentMenu } from '../team/menus/agent-menu.ts';
import type { Line } from './lines/line.ts';
import { forgetNote } from './memory/forget-note.ts';

afterEach(() => {
  session.value = null;
});

const own = { id: 'x', createdAt: 0, settings: {}, members: [], ledger: {}, unread: 0, openTasks: 0 };
const task = { ...own, title: 'Kiln', kind: 'quest', status: 'open', assigneeKind: 'agent', assigneeId: 'mara' };
const line = { ...own, body: 'Kiln', attachments: [], authorId: 'human', authorKind: 'human', kind: 'text' };

test('what is taken away from a list is named in the question before', async () => {
  const includes = (method: string) => method !== 'schedules.list';
  session.value = { kind: 'owner', allowedMethods: { includes } } as unknown as SessionInfo;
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
  const note = async (of: string, press: () => unknown) => {
    void press();
    await expect.poll(() => askRequest.value).toBeDefined();
    asked[of] = `${askRequest.value?.title} ${askRequest.value?.body}`;
    answerAsk(undefined);
  };
  for (const [of, menu] of Object.entries(menus))
    for (const { label, onSelect } of menu.flatMap(({ items }) => items))
      if (takesAway.test(label)) await note(`${of}: ${label}`, onSelect);
  await note('memory: Forget', () => forgetNote({ id: 'x', title: 'Kiln' }));
  const wanted = Object.keys(asked).map((of) => [of, expect.stringContaining('Kiln')]);
  expect(asked).toEqual(Object.fromEntries(wanted));
  expect(wanted.length).toBe(7);
});
