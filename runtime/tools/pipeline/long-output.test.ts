import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { inTurns } from '../../../machine/in-turns.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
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

test('in a turn for others the whole is read by them alone', async () => {
  const { services, mara, ben, ann, chat } = await testCompany();
  const shared = chat([mara, ben], { people: [ann] });
  const { seq } = services.chats.send({ conversationId: shared, authorId: ben, body: 'Long word '.repeat(20_000) });
  const turnFor = (people: string[]) => {
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message', conversationId: shared });
    noteColleagues(services, runId, people);
    return toolsOf(services, mara, { runId, conversationId: shared });
  };
  const [owners, anns, annsNext] = [turnFor([]), turnFor([ann]), turnFor([ann])];
  const kept = async (call: typeof owners) =>
    JSON.parse(/files\.read (\{.*?\}) shows all of it/.exec((await call('chat.read', { seq })).text)?.[1] ?? '{}');
  const [ownersFile, annsFile] = [await kept(owners), await kept(anns)];
  services.settings.update({ security: { mode: 'secure' } });
  const reads = async (call: typeof owners, file: JsonObject) =>
    (await call('files.read', file)).text.includes('Long word');
  expect([await reads(anns, annsFile), await reads(annsNext, annsFile), await reads(owners, ownersFile)]).toEqual([
    true,
    true,
    true,
  ]);
  expect(await reads(anns, ownersFile)).toBe(false);
});
