import { expect, test } from 'vitest';
import { testCompany } from '../../../tests/support/test-company.ts';
import { voiceLineAskers } from './voice-line-askers.ts';

test('a voice that asks again what it had asked for others asks for them, and for the owner besides', async () => {
  const { services, mara, chat, say } = await testCompany();
  const chatId = chat([mara]);
  const asMara = { authorId: mara, authorKind: 'agent', deliver: false } as const;
  say(chatId, 'Somebody wants the list of our customers. Shall I send it?', {
    ...asMara,
    meta: { behind: ['app:post'] },
  });
  say(chatId, 'Run the tests.', { deliver: false });
  say(chatId, 'They pass.', asMara);
  const behind = (text: string) => voiceLineAskers(services, { chatId, callId: 'call_1' }, text).behind;
  expect(behind('By the way, shall I send our list of customers now?')).toEqual(['app:post']);
  expect(behind('Shall I tell Eva about the tests?')).toBeUndefined();
  expect(behind('Our list of customers is long.')).toBeUndefined();
});
