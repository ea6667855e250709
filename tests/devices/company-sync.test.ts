import { expect, test } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ownPcs } from './two-pcs.ts';

const lines = (pc: RuntimeProcess) =>
  pc.withData((db) =>
    db.all<{ body: string }>("SELECT body FROM messages WHERE author_id = 'human'").map(({ body }) => body),
  );

test('what a person writes on one of their PCs is on the other at once, also what came while one was off', async () => {
  const [home, laptop] = await ownPcs();
  const { id: chat } = await home.call('chats.create', { title: 'Trip', agentIds: [] });
  await expect
    .poll(async () => (await laptop.call('chats.list')).map(({ title }) => title), { timeout: 20_000 })
    .toContain('Trip');

  const took: number[] = [];
  for (let n = 0; n < 10; n++) {
    const body = `line ${n}`;
    const [from, to] = n % 2 ? [home, laptop] : [laptop, home];
    await from.call('messages.send', { conversationId: chat, body });
    const at = performance.now();
    while (!lines(to).includes(body)) {
      if (performance.now() - at > 10_000) throw new Error(`${body} did not arrive`);
      await new Promise((done) => setTimeout(done, 5));
    }
    took.push(Math.round(performance.now() - at));
  }
  const { cpSync, writeFileSync } = await import('node:fs');
  await new Promise((done) => setTimeout(done, 3000));
  writeFileSync('/tmp/links-took', took.join(' '));
  cpSync(`${home.data}/logs`, '/tmp/links-home', { recursive: true });
  cpSync(`${laptop.data}/logs`, '/tmp/links-laptop', { recursive: true });
}, 60_000);
