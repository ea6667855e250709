import { expect, test } from 'vitest';
import { is } from '../../../common/fields/is.ts';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { wordsFor } from '../../visibility/whose-words.ts';

const answers = {
  'post.read': 'From: Tom <tom@x.example>\nTo: me@y.example\nSubject: **Dinner**\n\nSubject: Other',
  'post.move': 'Moved to Bills. New id: Bills/3/9',
  'post.mark': 'Marked read.',
  'notes.delete': 'Deleted.',
};

test('the owner is told once of each letter that a mail’s turn has dealt with, and not of what it only read', async () => {
  const { services, mara, next } = await testTurns();
  for (const [tool, answer] of Object.entries(answers)) {
    services.tools.register(
      defineTool({
        name: `app.${tool}`,
        description: tool,
        fields: { id: is.text(), read: is.boolean.maybe() },
        category: 'read',
        does: 'reads',
        shows: 'theirs',
        needs: {},
        describe: () => ({ summary: tool, reversible: true, external: false }),
        run: () => answer,
      }),
    );
  }
  const work = async (...steps: [tool: string, args: JsonObject][]) => {
    services.wakes.wake({ agentId: mara, reason: 'event', note: 'New mail', wokenBy: wordsFor(['app:post#7-1']) });
    const { runId, end } = await next();
    const call = toolsOf(services, mara, { runId });
    for (const [tool, args] of steps) await call(`app.${tool}`, args);
    await end('<idle/>');
  };
  const told = () =>
    services.chats
      .list()
      .filter(({ settings }) => settings.mailboxes)
      .map(({ id, unread }) => [unread, services.chats.messages(id).at(-1)?.body]);
  const id = 'INBOX/7/1';
  await work(['post.read', { id }], ['post.mark', { id, read: false }], ['notes.delete', { id: 'tea' }]);
  expect(told()).toEqual([]);
  const marked = ['Bills/3/9', 'INBOX/7/2'].map((one): [string, JsonObject] => ['post.mark', { id: one, read: true }]);
  await work(['post.read', { id }], ['post.move', { id }], ...marked);
  expect(told()).toEqual([
    [1, 'Mara has dealt with mail: "Dinner" from Tom (tom@x.example) (moved) · a letter (marked as read)'],
  ]);
});
