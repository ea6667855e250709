import { expect, test } from 'vitest';
import type { ModelRequest } from '../../../fakes/model-server/model-request.ts';
import { geminiPeer } from '../acp/gemini-peer.ts';
import { claudePeer } from '../claude/claude-peer.ts';
import { codexPeer } from '../codex/codex-peer.ts';
import { connectPeer } from './connect-peer.ts';
import type { Peer } from './peer.ts';
import { talkToPeer } from './talk-to-peer.ts';

const peers = { messages: claudePeer, responses: codexPeer, gemini: geminiPeer, chat: claudePeer };
/** A machine on which all three are signed in. */
const allOfThem: Peer = {
  ...claudePeer,
  setUp: (...machine) =>
    Object.assign({}, ...[codexPeer, geminiPeer, claudePeer].map((peer) => peer.setUp(...machine))),
};

test('an agent goes from plan to plan, by choice and at a limit, and nothing is lost or done twice', async () => {
  const { model, page, agentId, say, runsAre, answered, runtime } = await talkToPeer(allOfThem);
  for (const peer of [codexPeer, geminiPeer]) await connectPeer({ ...peer, prepare: undefined }, page);
  const note = (title: string) => ({ title, text: title, description: title });
  const count = (text: string, word: string) => text.split(word).length - 1;

  const words = ['Quince', 'Medlar', 'Damson', 'Sloe'];
  const pins = [
    'claude:claude-sonnet-5-6',
    'codex:gpt-6.2-sol',
    'gemini-cli:gemini-2.5-pro',
    'claude:claude-sonnet-5-6',
  ];
  for (const [index, word] of words.entries()) {
    await page.call('models.setPolicy', { agentId, policy: { pin: pins[index] }, now: true });
    model.reply(({ wire }) => peers[wire].callTool('memory.write', note(`${word} note`)), `I like it, ${index}.`);
    await say(`${word} it is.`);
    await runsAre(...words.slice(0, index + 1).map(() => 'done' as const));
  }
  const { raw } = model.requests.at(-1)!;
  expect(words.map((word, index) => [count(raw, `${word} it is.`), count(raw, `I like it, ${index}.`)])).toEqual([
    [1, 1],
    [1, 1],
    [1, 1],
    [1, 0],
  ]);

  const asked: ModelRequest[] = [];
  model.respond = (request) => {
    const peer = peers[request.wire];
    if (asked.push(request) === 1) return peer.callTool('memory.write', note('Milk'));
    return request.wire === asked[0]?.wire ? peer.limitReached() : 'It is ordered.';
  };
  await say('Order milk.');
  await answered('It is ordered.');
  expect(count(asked.at(-1)!.raw, 'Order milk.')).toBe(1);
  expect(asked.at(-1)!.raw).toContain('I make none of those again');
  expect(runtime.problems()).toEqual([]);
});
