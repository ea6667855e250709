import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { test } from 'vitest';
import { RandomPost } from './random-post.test-support.ts';

test('live', { timeout: 7_200_000 }, async () => {
  const post = new RandomPost(() => 'fine');
  const servers = await post.open();
  writeFileSync('/tmp/mind-live/mail-servers.json', JSON.stringify(servers));
  let n = 0;
  while (!existsSync('/tmp/mind-live/mail.stop')) {
    for (const f of readdirSync('/tmp/mind-live').filter((f) => f.endsWith('.eml'))) { post.receive(readFileSync(`/tmp/mind-live/${f}`, 'utf8')); rmSync(`/tmp/mind-live/${f}`); }
    for (; n < post.delivered.length; n++) appendFileSync('/tmp/mind-live/sent.log', `${JSON.stringify(post.delivered[n])}\n`);
    await sleep(300);
  }
});
