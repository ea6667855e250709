import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ModelRequest } from '../../../fakes/model-server/model-request.ts';
import { geminiPeer } from '../acp/gemini-peer.ts';
import { claudePeer } from '../claude/claude-peer.ts';
import { codexPeer } from '../codex/codex-peer.ts';
import type { Peer } from './peer.ts';
import { patiently, talkToPeer } from './talk-to-peer.ts';

const inPart = ({ input }: ModelRequest) => input.includes('My part #1 of 1');
const split = (peer: Peer, more: object) =>
  peer.callTool('agents.split', {
    goal: 'The trip',
    parts: [{ title: 'Hotels', brief: 'Find one', context: 'fork' }],
    ...more,
  });

async function splitting(peer: Peer) {
  const company = await talkToPeer(peer);
  const { runtime } = company;
  const rows = (sql: string) => runtime.withData((db) => db.all(sql));
  return {
    ...company,
    gathered: () =>
      expect.poll(() => rows('SELECT status FROM split_groups'), patiently).toEqual([{ status: 'gathered' }]),
    seed: () =>
      rows("SELECT data ->> 'splitSeed' AS how FROM run_items WHERE data ->> 'splitSeed' IS NOT NULL")[0]?.how,
  };
}

test.each([
  ['Codex', codexPeer, 'native', 'ledger'],
  ['Claude Code', claudePeer, 'native', 'native'],
  ['Gemini CLI', geminiPeer, 'text', 'text'],
])(
  'parts on %s know what their origin knew, and come back into its next turn or its call',
  async (_, peer, ...hows) => {
    for (const [index, wait] of [false, true].entries()) {
      const { model, say, runsAre, gathered, seed, runtime } = await splitting(peer);
      model.reply('Quince it is.');
      await say('The word is quince');
      await runsAre('done');
      model.respond = (request) => {
        const { input, results } = request;
        if (inPart(request)) return 'The Ritz';
        if (input.includes('# Split results') || results.some(({ text }) => text.includes('# Split results')))
          return 'Merged.';
        return results.length > 0 ? 'They are on it.' : split(peer, { wait });
      };
      await say('Split it');
      await gathered();
      expect(seed()).toBe(hows[index]);
      expect(model.requests.find(inPart)?.input.match(/The word is quince/g)).toHaveLength(1);
      expect(model.requests.at(-1)?.raw).toContain('The Ritz');
      expect(runtime.problems()).toEqual([]);
    }
  },
);

test.each([
  ['Codex', codexPeer],
  ['Claude Code', claudePeer],
])('what %s writes as a part lies on its branch until its origin merges it', async (_, peer) => {
  const { model, say, gathered, runtime, page, agentId } = await splitting(peer);
  const site = join(runtime.data, 'workspace/site');
  mkdirSync(site);
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', site, '-c', 'user.name=D', '-c', 'user.email=d@d', ...args], { env: { HOME: site } });
  git('init', '-q', '-b', 'main');
  writeFileSync(join(site, 'a.txt'), 'a');
  git('add', '-A');
  git('commit', '-q', '-m', 'Start');
  await page.call('agents.setHome', { agentId, home: 'site' });

  const parts = [{ title: 'Hotels', brief: 'Find one', needs: 'check', worktree: true }];
  model.respond = (request) => {
    const { input, results } = request;
    if (inPart(request)) return results.length > 0 ? 'Made it.' : peer.writeByItself('made.txt');
    const groupId = /sgr_\w+/.exec(input)?.[0];
    if (results.some(({ text }) => text.includes('Merged ot/'))) return 'Merged.';
    if (input.includes('# Split results'))
      return peer.callTool('agents.split_merge', { groupId, idx: 1, action: 'merge' });
    return results.length > 0 ? 'They are on it.' : split(peer, { parts });
  };
  await say('Split it');
  await gathered();
  expect(existsSync(join(site, 'made.txt'))).toBe(true);
  expect(runtime.problems()).toEqual([]);
});
