import { expect, test, vi } from 'vitest';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { rememberingCompany } from '../../memory/memory.test-support.ts';

test("a chat's notes count their saves, the last write wins, and each reader gets the writer in their own naming", async () => {
  const { services, mara, chat, heard } = await testCompany();
  const pia = addColleague(services, { name: 'Pia' });
  const conversationId = chat([mara], { people: [pia.id] });
  const updates = heard('notes.updated');
  expect(await callMethod(services, 'notes.meta', { conversationId })).toEqual({ conversationId, version: 0, size: 0 });

  await callMethod(services, 'notes.save', { conversationId, text: 'One' });
  expect(await callMethod(services, 'notes.get', { conversationId }, pia.scope)).toMatchObject({
    text: 'One',
    updatedBy: 'owner',
  });
  const saved = await callMethod(services, 'notes.save', { conversationId, text: 'Two\n', baseVersion: 0 }, pia.scope);
  expect(saved).toEqual({
    conversationId,
    text: 'Two\n',
    version: 2,
    updatedAt: services.clock.now(),
    updatedBy: 'human',
  });
  expect(await callMethod(services, 'notes.meta', { conversationId })).toMatchObject({ size: 4, updatedBy: pia.id });
  const over = (onlyOver: number) => callMethod(services, 'notes.save', { conversationId, text: 'Three', onlyOver });
  await expect(over(1)).rejects.toThrow('changed meanwhile');
  expect(await over(2)).toMatchObject({ text: 'Three', version: 3 });
  expect(updates.map(({ version }) => version)).toEqual([1, 2, 3]);
  await expect(callMethod(services, 'notes.save', { conversationId: 'ch_missing0', text: '' })).rejects.toThrow(
    'Chat not found.',
  );
});

test('remembering a message again corrects what was kept of it, and adds only another kind of reason', async () => {
  const { services, mara, chat, say } = await testCompany();
  const id = chat([mara]);
  const messageId = say(id, 'Dear all,\n thanks.').id;
  const remember = (params: object) => callMethod(services, 'references.remember', { messageId, ...params });
  await expect(remember({ messageId: say(id, 'Hi', { authorId: mara }).id })).rejects.toThrow('Only your own text');
  await expect(remember({ keepExample: false, why: ' ' })).rejects.toThrow('Say why');

  await remember({ why: 'Short' });
  await remember({ why: 'Warm', keepExample: false, situation: 'Thanking', audience: 'customers' });
  await remember({ why: 'Plain', whyKind: 'style' });
  expect(await callMethod(services, 'references.why', { messageId })).toEqual({ why: 'Warm' });
  expect(await callMethod(services, 'references.why', { messageId: say(id, 'Hi').id })).toEqual({});
  const { items } = await callMethod(services, 'knowledge.list', { scope: 'reference', scopeId: 'human' });
  expect(items.map(({ title, body }) => [title, body]).sort()).toEqual([
    ['Example: Dear all, thanks.', 'Dear all,\n thanks.'],
    ['Reason: Thanking for customers', 'Warm'],
    ['Style: Plain', 'Plain'],
  ]);
});

test('the log says who had a memory forgotten: the person, or an agent', async () => {
  const { services, mara, note } = await rememberingCompany();
  const info = vi.spyOn(services.log, 'info');
  for (const scope of [callers.agent(mara), callers.window]) {
    await callMethod(services, 'knowledge.forget', { id: note('Tone', 'Short mails'), confirm: true }, scope);
  }
  const forgotten = info.mock.calls.filter(([message]) => message === 'knowledge forgotten');
  expect(forgotten.map(([, details]) => details?.by)).toEqual([mara, 'human']);
});

test('provider histories are purged only with confirm', async () => {
  const purgeProviderHistory = vi.fn();
  const { services } = await testCompany({ retention: { purgeProviderHistory } });
  await expect(callMethod(services, 'privacy.purgeProviderHistory', { accountId: 'acc_1' })).rejects.toThrow(
    'cannot be undone',
  );
  await callMethod(services, 'privacy.purgeProviderHistory', { accountId: 'acc_2', confirm: true });
  expect(purgeProviderHistory.mock.calls).toEqual([['acc_2']]);
});
