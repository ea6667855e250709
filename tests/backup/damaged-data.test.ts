import { closeSync, openSync, readdirSync, readFileSync, writeSync } from 'node:fs';
import { expect, test } from 'vitest';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { ownPcs } from '../devices/two-pcs.ts';
import { firstChat } from '../page/chat-page.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';

const pageBytes = 4096;

/** What a failing disk leaves: every page of the data file that holds the text is garbage. */
function spoil({ data }: RuntimeProcess, text: string): void {
  const file = databaseFile({ data });
  const bytes = readFileSync(file);
  const handle = openSync(file, 'r+');
  for (let at = bytes.indexOf(text); at >= 0; at = bytes.indexOf(text, at + 1)) {
    const page = Math.floor(at / pageBytes);
    writeSync(handle, Buffer.alloc(pageBytes, 'Z'), 0, pageBytes, page * pageBytes);
  }
  closeSync(handle);
}

async function chatWithLines(runtime: RuntimeProcess) {
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  const client = await runtime.connect();
  const bodies = Array.from({ length: 150 }, (_, n) => `Line ${n}. ${'word '.repeat(100)}`.trim());
  for (const body of bodies) await client.call('messages.send', { conversationId: chatId, body });
  return { chatId, bodies };
}

async function bodiesOf(runtime: RuntimeProcess, conversationId: string): Promise<string[]> {
  const lines = await runtime.call('messages.list', { conversationId, limit: 200 });
  return lines.filter(({ authorKind }) => authorKind === 'human').map(({ body }) => body);
}

test('of damaged data all that can be read is saved, and the person hears what is lost', async () => {
  const runtime = await launchRuntime();
  const { data } = runtime;
  const { chatId, bodies } = await chatWithLines(runtime);
  await runtime.stop();

  const damaged = await launchRuntime({ data });
  spoil(damaged, 'Line 30. ');
  await expect(damaged.call('system.backup')).rejects.toThrow('Part of the data file is damaged. Restart Tamsel');
  expect(readdirSync(`${data}/backups`)).toEqual([]);
  await damaged.stop();

  const rescued = await launchRuntime({ data });
  const left = await bodiesOf(rescued, chatId);
  const lost = bodies.filter((body) => !left.includes(body));
  expect(lost.length).toBeLessThan(10);
  expect(left).toEqual(bodies.filter((body) => !lost.includes(body)));
  const [todo] = await rescued.call('todos.list');
  expect(todo?.notes).toContain(`Lost: chat lines (${lost.length}).`);
  await rescued.call('system.backup');
  expect(readdirSync(data).filter((name) => name.startsWith('before-repair-'))).toHaveLength(1);
  await rescued.stop();
  expect(await (await launchRuntime({ data })).call('todos.list')).toHaveLength(1);
});

test('what one PC has lost by damage is deleted on no other, and comes back from there', async () => {
  const [home, laptop] = await ownPcs();
  const { chatId, bodies } = await chatWithLines(home);
  const lines = await home.call('messages.list', { conversationId: chatId, limit: 200 });
  const deleted = lines.find(({ body }) => body === bodies[29]);
  await home.call('messages.delete', { id: deleted?.id });
  const left = bodies.filter((body) => body !== deleted?.body);
  await expect.poll(() => bodiesOf(laptop, chatId)).toEqual(left);
  await home.stop();
  for (const body of ['Line 30. ', 'Line 149. ']) spoil(home, body);

  const rescued = await launchRuntime({ data: home.data, env: home.env, peer: 'lan' });
  await laptop.call('messages.send', { conversationId: chatId, body: 'Since then' });
  for (const pc of [rescued, laptop])
    await expect.poll(async () => (await bodiesOf(pc, chatId)).sort()).toEqual([...left, 'Since then'].sort());
});
