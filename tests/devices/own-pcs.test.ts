import { expect, test } from 'vitest';
import { ownPcs } from './two-pcs.ts';

test('a step on another PC of the person waits for them there, and that PC’s journal says what was done', async () => {
  const [home, laptop] = await ownPcs();
  await laptop.call('settings.update', { security: { otherPcs: 'ask' } });
  const { id: agentId } = await home.call('agents.create', { name: 'Mara' });
  const { id: conversationId } = await home.call('chats.direct', { memberId: agentId });
  const write = JSON.stringify({ device: 2, path: 'hello.md', content: 'From home' });
  await home.call('messages.send', { conversationId, body: `[[tool:files.write ${write}]]` });

  const waiting = async () => (await laptop.call('security.requests'))[0];
  await expect.poll(waiting).toMatchObject({ agentName: 'Mara', text: expect.stringContaining('From home') });
  const steps = () => laptop.withData((db) => db.all("SELECT name FROM run_items WHERE kind = 'tool_call'"));
  expect(steps()).toEqual([]);
  await laptop.call('security.answer', { id: (await waiting())?.id, answer: 'once' });
  await expect.poll(steps).toEqual([{ name: 'files.write' }]);

  const [, other] = await home.call('devices.list');
  await expect(home.call('system.update', { device: other?.id })).rejects.toThrow('without its app window');
});
