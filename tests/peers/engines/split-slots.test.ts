import { expect, test } from 'vitest';
import { claudePeer } from '../claude/claude-peer.ts';
import { codexPeer } from '../codex/codex-peer.ts';
import { talkToPeer } from './talk-to-peer.ts';

const part = (title: string) => ({ title, brief: 'Find one', needs: 'check' });

test.each([
  ['Codex', codexPeer],
  ['Claude Code', claudePeer],
])('with room for one process of %s, parts run while their origin waits for them', async (_, peer) => {
  const { model, say, answered, runtime } = await talkToPeer(peer, { OSTREL_HEAVY_SLOTS: '1' });
  const parts = [part('Hotels'), part('Trains')];
  model.reply(peer.callTool('agents.split', { goal: 'The trip', parts, wait: true }));
  model.respond = ({ input, results }) => {
    if (results.some(({ text }) => /# Split results.*Found Hotels.*Found Trains/s.test(text))) return 'Both are found.';
    return `Found ${/My part #\d of 2 – (\w+)/.exec(input)?.[1]}`;
  };
  await say('Split it');
  await answered('Both are found.');
  expect(runtime.problems()).toEqual([]);
});
