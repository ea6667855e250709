import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { company, join } from './danas-company.ts';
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

test('a phone is filled with the lines of the last days, and hears of new ones', async () => {
  const { home, phone } = await company();
  const { id: conversationId } = await home.call('chats.create', { title: 'Trip', agentIds: [] });
  await home.call('messages.send', { conversationId, body: 'long ago' });
  home.withData((db) => db.run("UPDATE messages SET created_at = 1 WHERE body = 'long ago'"));
  await home.call('messages.send', { conversationId, body: 'Hello' });

  const danas = phone();
  await join(home, danas, 1);
  const link = await danas.dial();
  const words: unknown[] = [];
  const answers: Record<string, (params: { units?: { k: string; s: { body?: string } }[]; seen?: object }) => object> =
    {
      'sync.lists': () => ({ users: [], devices: [] }),
      'sync.have': () => ({ seen: {}, all: {} }),
      'sync.units': ({ units = [], seen = {} }) => {
        words.push(...units.flatMap(({ k, s }) => (k === 'messages' ? (s.body ?? []) : [])));
        return { seen };
      },
      'sync.seen': () => ({ ok: true }),
    };
  const listen = async (until: string) => {
    while (!words.includes(until)) {
      const { id, method, params } = await link.receive();
      const answer = answers[String(method)]?.(params as object);
      if (answer) link.send(JSON.stringify({ id, result: answer }));
    }
  };
  await listen('Hello');
  await home.call('messages.send', { conversationId, body: 'On my way' });
  await listen('On my way');
  expect(words).toEqual(['Hello', 'On my way']);
});
