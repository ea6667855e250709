import type { RuntimeProcess } from '../../support/runtime-process.ts';

/** A runtime takes 600 calls a minute. */
export const soon = { timeout: 60_000, interval: 250 };

/** What people and agents said in a chat, as this PC shows it. */
export async function linesIn(pc: RuntimeProcess, conversationId: string): Promise<string[]> {
  const lines = await pc.call('messages.list', { conversationId });
  return lines.filter(({ kind }) => kind !== 'status').map(({ body }) => body);
}

export function say(pc: RuntimeProcess, conversationId: string, body: string): Promise<unknown> {
  return pc.call('messages.send', { conversationId, body });
}

export async function chatWith(pc: RuntimeProcess, memberId: string): Promise<string> {
  return (await pc.call('chats.direct', { memberId })).id;
}

export async function agentNames(pc: RuntimeProcess): Promise<string[]> {
  return (await pc.call('agents.list')).map(({ name }) => name);
}

/** Why agents ring this PC now. */
export async function ringsAt(pc: RuntimeProcess): Promise<(string | undefined)[]> {
  const page = await pc.connect();
  const { calls } = await page.call('calls.live');
  page.close();
  return calls.map(({ why }) => why);
}

/** The id of what waits for the person under such a title. */
export async function openTodo(pc: RuntimeProcess, title: RegExp): Promise<string | undefined> {
  return (await pc.call('tasks.list')).find((task) => title.test(task.title) && task.status === 'open')?.id;
}
