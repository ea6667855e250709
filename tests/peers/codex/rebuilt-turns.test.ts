import { appendFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { talkToPeer } from '../engines/talk-to-peer.ts';
import { codexPeer } from './codex-peer.ts';

test('a conversation that somebody else wrote into is rebuilt from the record, each script once', async () => {
  const { model, say, runsAre, runtime, restart } = await talkToPeer(codexPeer);
  model.reply(codexPeer.callTool('chat.list', {}), 'One chat.');
  await say('The word is quince.');
  await runsAre('done');

  const again = await restart();
  const rollout = readdirSync(runtime.data, { recursive: true, encoding: 'utf8' }).find((name) =>
    /rollout-.*jsonl$/.test(name),
  );
  appendFileSync(join(runtime.data, rollout!), '{}\n');
  model.reply('Second.');
  await again.say('Go on');
  await again.runsAre('done', 'done');

  const [first, last] = [model.requests[0]!, model.requests.at(-1)!];
  expect(last.body.prompt_cache_key).not.toBe(first.body.prompt_cache_key);
  expect(last.input.match(/The word is quince/g)).toHaveLength(1);
  expect(last.entries.filter(({ role }) => role === 'call')).toMatchObject([{ name: 'exec' }]);
  expect(again.runtime.problems()).toEqual([]);
});
