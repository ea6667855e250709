import { expect, test } from 'vitest';
import type { Run } from '../../../common/records/run.ts';
import { claudePeer } from '../claude/claude-peer.ts';
import { codexPeer } from '../codex/codex-peer.ts';
import { talkToPeer } from './talk-to-peer.ts';

test.each([
  ['Codex', codexPeer, 'revert'],
  ['Claude Code', claudePeer, 'new'],
])('what an agent folds is gone from its next turn on %s, and all else stands once', async (_, peer, late) => {
  const { model, say, runsAre, runtime } = await talkToPeer(peer);
  const done: Run['status'][] = [];
  /** Says a line, which the agent answers with `answer` after hiding its earlier answer `hidden`. */
  async function turn(answer: string, hidden?: string) {
    const sql = "SELECT item_id FROM context_items WHERE kind = 'assistant' AND title LIKE :title";
    const hide = runtime.withData((db) => db.all(sql, { title: `${hidden}%` })).map((row) => row.item_id);
    if (hidden) model.reply(peer.callTool('context.fold', { hide }));
    model.reply(`${answer} it is.`);
    await say(`Name fruit number ${done.push('done')}, please.`);
    await runsAre(...done);
    const { entries } = model.requests.at(-1)!;
    const notes = runtime.withData((db) =>
      db.all("SELECT data ->> 'rebuild' AS how FROM run_items WHERE data ->> 'rebuild' IS NOT NULL ORDER BY rowid"),
    );
    const said = entries.flatMap((entry) => (entry.role === 'assistant' ? entry.text.split(' ', 1) : []));
    return { said: said.join(' '), rebuilds: notes.map(({ how }) => how) };
  }

  for (const fruit of ['Apple', 'Pear', 'Plum']) await turn(fruit);
  await turn('Fig', 'Pear');
  expect(await turn('Kiwi')).toEqual({ said: 'Apple Plum Fig', rebuilds: [late] });
  await turn('Lime');
  await turn('Date', 'Kiwi');
  expect(await turn('Lemon', 'Apple')).toEqual({ said: 'Apple Plum Fig Lime Date', rebuilds: [late, late] });
  // No turn before the first can be gone back to.
  expect(await turn('Melon')).toEqual({ said: 'Plum Fig Lime Date Lemon', rebuilds: [late, late, 'new'] });
  expect(runtime.problems()).toEqual([]);
});
