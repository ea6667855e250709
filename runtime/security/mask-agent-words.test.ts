import { expect, test } from 'vitest';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { testCompany } from '../../tests/support/test-company.ts';

test('what an agent writes for others with "ot" holds no stored secret', async () => {
  const { services, mara, chat } = await testCompany();
  const value = 'Xk93-hunter-Qz77vv';
  await callMethod(services, 'secrets.save', { label: 'Shop', kind: 'password', value });
  const id = chat([mara]);
  const asMara = callers.agent(mara);
  await callMethod(services, 'notes.save', { conversationId: id, text: `Login: ${value}` }, asMara);
  await callMethod(services, 'chats.update', { id, title: value }, asMara);
  const { role } = await callMethod(services, 'agents.update', { id: mara, patch: { role: value } }, asMara);
  const { text } = await callMethod(services, 'notes.get', { conversationId: id });
  expect(text).toMatch(/^Login: ./);
  expect([text, services.chats.require(id).title, role].join()).not.toContain(value);
});
