import { readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { filesHolding, writeFiles } from '../../support/folder-files.ts';
import { geminiPeer } from '../acp/gemini-peer.ts';
import { claudePeer } from '../claude/claude-peer.ts';
import { codexPeer } from '../codex/codex-peer.ts';
import { patiently, talkToPeer } from './talk-to-peer.ts';

test.each([
  ['Codex', codexPeer],
  ['Claude Code', claudePeer],
  ['Gemini CLI', geminiPeer],
])('what the person has forgotten leaves the files of %s, and a session of their own stays', async (_, peer) => {
  const { model, say, runsAre, page, runtime } = await talkToPeer(peer);
  writeFiles(runtime.data, {
    'memory/company/key.md': '---\ntitle: Spare key\ndescription: Where it is\n---\nThe neighbour Zebulon keeps it.',
  });
  model.reply(peer.callTool('memory.read', { path: 'company/key' }), 'I know.');
  await say('Who has the spare key?');
  await runsAre('done');
  const kept = () => filesHolding(runtime.data, 'Zebulon').filter((name) => /^(accounts|\.home)\//.test(name));
  const chat = kept().find((name) => name.endsWith('.jsonl'))!;
  // The person has told the program the same, in the same folder.
  const id = /[0-9a-f]{8}(-[0-9a-f]{4}){0,3}(-[0-9a-f]{12})?(?=\.jsonl$)/.exec(chat)![0];
  const theirs = join(dirname(chat), basename(chat).replace(id, `${id.slice(0, -4)}beef`));
  const text = readFileSync(join(runtime.data, chat), 'utf8');
  writeFileSync(join(runtime.data, theirs), text.replaceAll(id, `${id.slice(0, -4)}beef`));

  await page.call('knowledge.forget', { id: 'company:key.md', confirm: true });
  await expect.poll(kept, patiently).toEqual([theirs]);
  await say('And now?');
  await runsAre('done', 'done');
  expect(model.requests.at(-1)?.raw).not.toContain('Zebulon');
  expect(kept()).toEqual([theirs]);
});
