import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { allOwnPcs } from './two-pcs.ts';

test('three PCs of one person have the same lines and to-dos, also those that were off meanwhile', async () => {
  const [home, laptop, studio] = (await allOwnPcs(['Laptop', 'Studio'])) as [
    RuntimeProcess,
    RuntimeProcess,
    RuntimeProcess,
  ];
  const { id: conversationId } = await home.call('chats.create', { title: 'Trip', agentIds: [] });
  const said: string[] = [];
  const say = async (pc: RuntimeProcess, body: string) => {
    said.push(body);
    await pc.call('messages.send', { conversationId, body });
  };
  const haveAll = async (...pcs: RuntimeProcess[]) => {
    const sql = 'SELECT body FROM messages WHERE conversation_id = ? UNION ALL SELECT title FROM tasks ORDER BY 1';
    for (const pc of pcs) {
      const read = () => pc.withData((db) => db.all(sql, [conversationId]).map(({ body }) => body));
      await expect.poll(read, { timeout: 30_000 }).toEqual(said.toSorted());
    }
  };

  await say(home, 'from home');
  await haveAll(laptop, studio);
  await say(laptop, 'from the laptop');
  said.push('Pack');
  await studio.call('tasks.create', { title: 'Pack' });
  await haveAll(home, laptop, studio);

  await laptop.stop('SIGKILL');
  await say(home, 'while the laptop was off');
  await haveAll(studio);
  await studio.stop('SIGKILL');
  // Each comes back on another port.
  const laptopAgain = await launchRuntime({ data: laptop.data, peer: 'lan' });
  await say(laptopAgain, 'after the start');
  await haveAll(home, laptopAgain);
  await haveAll(await launchRuntime({ data: studio.data, peer: 'lan' }));
});
