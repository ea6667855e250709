import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { inTurns } from '../../../machine/in-turns.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { removeOutputs } from './long-output.ts';

test('an answer that is too long lies whole in a file, until its words are forgotten', async () => {
  const { services, mara, ben, chat } = await testCompany();
  const conversationId = chat([mara, ben]);
  const body = Array.from({ length: 20_000 }, (_, n) => `Line ${n + 1}`).join('\n');
  const { seq } = services.chats.send({ conversationId, authorId: ben, body });
  const call = toolsOf(services, mara, { conversationId });
  const text = async (name: string, args: JsonObject) => (await call(name, args)).text;

  const answer = await text('chat.read', { seq });
  const { path } = JSON.parse(/files\.read (\{.*?\}) shows all of it/.exec(answer)?.[1] ?? '{}');
  let read = '';
  for (let fromLine = 1; fromLine; ) {
    const window = await text('files.read', { path, fromLine });
    read += window.replace(/\n\[lines .*\]$/, '');
    fromLine = Number(/fromLine (\d+)/.exec(window)?.[1]);
  }
  expect(read).toContain(body);

  await inTurns(removeOutputs(services, (whole) => whole.includes('Line 12345\n')));
  expect(await text('files.read', { path })).toMatch(/^No file/);
});
