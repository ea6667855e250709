import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { talkToPeer } from '../engines/talk-to-peer.ts';
import { codexPeer } from './codex-peer.ts';
import { onePixel } from './plan-backend.ts';

test('media.image makes its picture on the plan, for nothing, and Codex keeps no copy', async () => {
  const { runtime, model, say, runsAre, account } = await talkToPeer(codexPeer);
  model.reply(
    codexPeer.callTool('media.image', { prompt: 'A dot' }),
    { tool: 'imagegen', namespace: 'image_gen', args: { prompt: 'A dot' } },
    'Made.',
    'Here it is.',
  );
  await say('Draw a dot.');
  await runsAre('done');

  const [made] = await runtime.call('media.list', {});
  const stored = await fetch(`${runtime.url}/files/${made?.fileId}?token=${runtime.token}`);
  expect([made?.name, Buffer.from(await stored.arrayBuffer()).toString('base64')]).toEqual(['a-dot.png', onePixel]);
  expect(runtime.withData((db) => db.all("SELECT id FROM spend WHERE ref LIKE 'media:%'"))).toEqual([]);
  expect(readdirSync(join((await account()).home!, 'generated_images'))).toEqual([]);
});
