import { test } from 'vitest';
import { gemini } from '../../../fakes/model-server/services/gemini.ts';
import type { Refusal } from '../../../fakes/model-server/steps.ts';
import { geminiPeer } from '../acp/gemini-peer.ts';
import { claudePeer } from '../claude/claude-peer.ts';
import { codexPeer } from '../codex/codex-peer.ts';
import type { Peer } from './peer.ts';
import { talkToPeer } from './talk-to-peer.ts';

const notOnPlan = (model: string) => `The '${model}' model is not supported when using Codex with a ChatGPT account.`;

test.each<[string, Peer, (model: string) => Refusal]>([
  ['Claude Code', claudePeer, (model) => ({ status: 404, message: `model: ${model}` })],
  ['Codex', codexPeer, (model) => ({ status: 400, body: { detail: notOnPlan(model) } })],
  ['Gemini CLI', geminiPeer, gemini.noModel],
])('a model that the plan of %s does not have gives way to its next one', async (_, peer, refusal) => {
  const { model, say, answered } = await talkToPeer(peer);
  let first: string | undefined;
  model.respond = ({ model: asked }) => {
    first ??= asked;
    return asked === first ? refusal(asked) : 'Here.';
  };
  await say('Hello');
  await answered('Here.');
});
