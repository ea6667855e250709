import { expect, test } from 'vitest';
import { companionOn, keepTea, playLooks, pointAtTea } from '../../support/play-companion.ts';
import { geminiPeer } from '../acp/gemini-peer.ts';
import { claudePeer } from '../claude/claude-peer.ts';
import { codexPeer } from '../codex/codex-peer.ts';
import { patiently, talkToPeer } from './talk-to-peer.ts';

test.each([
  ['Claude Code', claudePeer],
  ['Codex', codexPeer],
  ['Gemini CLI', geminiPeer],
])('the companion keeps one conversation on %s', async (_, peer) => {
  const { model, say, runsAre, page } = await talkToPeer(peer, companionOn);
  const { look, looks, others } = playLooks(model);
  look(keepTea, pointAtTea);
  await say('By the way, I drink green tea only.');
  await runsAre('done');
  await expect.poll(async () => (await page.call('knowledge.list')).items, patiently).toHaveLength(1);
  await say('Order drinks for my desk.');
  await runsAre('done', 'done');
  await expect.poll(() => looks().at(-1)?.news, patiently).toContain('Order drinks');
  expect(looks().at(-1)?.news).not.toContain('By the way');
  // On a loaded machine the look may have come too late for the second turn.
  await say('Is the order out?');
  await runsAre('done', 'done', 'done');
  expect(others().at(-1)?.raw).toContain('Order sencha.');
});
