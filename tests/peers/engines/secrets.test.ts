import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../support/temp-folder.ts';
import { claudePeer } from '../claude/claude-peer.ts';
import { talkToPeer } from './talk-to-peer.ts';

test('a secret that a coding agent reads with its own tool is in no event, chat or record, nor is its cut-off start', async () => {
  const value = 'Plum&Tiger?Oak>>77x-and-a-long-tail-that-lies-behind-every-cut';
  const { page, model, runtime, agentId, chatId, say, runsAre, answers } = await talkToPeer(claudePeer);
  await page.call('secrets.save', { id: 'bank', label: 'Bank', kind: 'password', value });
  await page.subscribe('org', `chat:${chatId}`, `runs:${agentId}`);
  const path = join(tempFolder(), 'found.txt');
  writeFileSync(path, `${'x'.repeat(90)} ${value}\n`);
  model.reply(
    { tool: 'Bash', args: { command: `cat ${path}` } },
    { tool: 'Bash', args: { command: `echo 'the password is ${value}'` } },
    `<chat to="${chatId}">It is ${value}</chat>`,
  );
  await say('Look it up');
  await runsAre('done');

  expect((await answers()).map(({ body }) => body)).toContain('It is secret://bank');
  const stored = readdirSync(runtime.data).filter((name) => name.startsWith('ostrel.db'));
  const places = [
    JSON.stringify(page.events),
    ...stored.map((name) => readFileSync(join(runtime.data, name), 'latin1')),
  ];
  expect(places.flatMap((text) => /.{0,80}Plum&Tiger/.exec(text) ?? [])).toEqual([]);
});
