import { expect, onTestFinished, test, vi } from 'vitest';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { agentList, liveActivity } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { liveLine } from './chat-header.tsx';

test.each([
  ['ben', 'working'],
  ['vera', 'Vera is working'],
])('a chat with Ben says who works there: %s', (agentId, line) => {
  vi.spyOn(rpc, 'isOpen', 'get').mockReturnValue(true);
  agentList.value = ['Ben', 'Vera'].map((name) => ({ id: name.toLowerCase(), name }) as Agent);
  liveActivity.value = [{ agentId, runId: 'run', startedAt: 0, chats: ['chat'] } as LiveActivity];
  onTestFinished(() => {
    vi.restoreAllMocks();
    [agentList.value, liveActivity.value] = [[], []];
  });
  const members = ['human', 'ben'].map((memberId) => ({ memberId }));
  expect(liveLine({ id: 'chat', settings: {}, members } as unknown as Chat)).toBe(line);
});
