import { expect, test } from 'vitest';
import { pickHelperModel } from '../../../runtime/models/routing/helper/helper-default.ts';
import { talkToPeer } from '../engines/talk-to-peer.ts';
import { codexPeer, script } from './codex-peer.ts';

test('left to itself a plan leads and helps on its newest models, with our shell at hand', async () => {
  const { model, say, runsAre, runs, page } = await talkToPeer({ ...codexPeer, prepare: undefined });
  model.reply(
    script('text(await tools.shell__exec({ command: "echo $((6 * 7))ok" })); text(typeof tools.files__read)'),
  );
  await say('Hello');
  await runsAre('done');
  const { model: name, results } = model.requests.at(-1)!;
  expect([name, results[0]?.text]).toEqual(['gpt-6.2-astra', expect.stringMatching(/42ok.*function/s)]);
  expect((await runs())[0]?.route).toHaveProperty('alternatives.0', 'codex:gpt-6.2-sol');
  expect(pickHelperModel(await page.call('models.list'))?.model).toBe('gpt-6-luna');
});
