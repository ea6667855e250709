import { expect } from 'vitest';
import type { Run, RunItem } from '../../common/records/run.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeOptions } from '../support/runtime-process.ts';

/** The fake engine pauses after each piece of text and each tool call. */
export const slowly = { env: { OSTREL_FAKE_PACE_MS: '150' } };
/** Takes a slow engine about three seconds to write. */
export const longTail = 'and so on '.repeat(80).trim();

/** A page that follows the first agent and its chat, on a runtime of its own. */
export async function talk(options: Partial<RuntimeOptions> = {}) {
  const runtime = await launchRuntime(options);
  const page = await runtime.connect();
  const chat = (await page.call('chats.list')).find(({ settings }) => settings.direct)!;
  const agentId = chat.members.find(({ kind }) => kind === 'agent')!.memberId;
  await page.subscribe('org', `chat:${chat.id}`, `runs:${agentId}`);

  const runs = async () => (await page.call('agents.runs', { id: agentId })).reverse();
  const lines = (conversationId = chat.id) => page.call('messages.list', { conversationId });
  return {
    runtime,
    page,
    agentId,
    chatId: chat.id,
    runs,
    lines,
    say: (body: string, more: object = {}) => page.call('messages.send', { conversationId: chat.id, body, ...more }),
    answers: async (chatId?: string) => (await lines(chatId)).filter(({ authorKind }) => authorKind === 'agent'),
    async newChat(title: string): Promise<string> {
      const { id } = await page.call('chats.create', { title, agentIds: [agentId] });
      await page.subscribe(`chat:${id}`);
      return id;
    },
    /** Waits until the agent's runs, oldest first, stand like this. */
    runsAre: (...statuses: Run['status'][]) =>
      expect.poll(async () => (await runs()).map(({ status }) => status)).toEqual(statuses),
    calling: (name: string) =>
      expect.poll(() => page.heard<RunItem>('run.item').map((item) => item.name)).toContain(name),
    working: () => page.call('agents.activity'),
  };
}
