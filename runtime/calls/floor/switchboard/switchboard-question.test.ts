import { expect, test } from 'vitest';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { spokenCall } from '../../talker/talker.test-support.ts';

test('with the floor on, a small model knows who could add something, and that agent gets its turn', async () => {
  const { services, hear, take, steered, atWork, chatId, hangUp, ben } = await spokenCall(({ mara, ben }) => [
    mara,
    ben,
  ]);
  await hangUp();
  services.settings.update({ calls: { floor: { mode: 'on' } } });
  services.agents.update(ben, { role: 'Does the books' });
  services.tasks.create({ title: 'Pay the printer', assigneeId: ben, createdBy: 'human' });
  await atWork(ben);
  const { callId } = await callMethod(services, 'calls.start', { conversationId: chatId });
  await hear('The printer wrote to us.');
  const question = await take(({ system }) => system.stable.startsWith('You are the switchboard'));
  expect(question.text).toMatch(
    /Listening agents:\n- .* Ben – Does the books · now: working 0s · step 0 · quests: Pay the printer\nThe person now/,
  );
  await question.end({ text: '', structured: { live: true, bids: [{ agentId: 'Ben', about: 'what we owe' }] } });
  expect(services.calls.live.hub.get(callId)?.state.floor?.next).toMatchObject({ agentId: ben, why: 'bid' });
  expect(steered.at(-1)).toMatch(/Dana: "The printer wrote to us\."\n.*I can add this now: what we owe/);
});

test('where colleagues see what an agent could add, the switchboard knows nothing of its other work', async () => {
  const { services, hear, take, atWork, chatId, hangUp, ben, ann } = await spokenCall(({ mara, ben }) => [mara, ben]);
  await hangUp();
  services.settings.update({ calls: { floor: { mode: 'on' } } });
  services.chats.setMembers(chatId, { add: [ann] }, 'human');
  services.tasks.create({ title: 'Pay the printer', assigneeId: ben, createdBy: 'human' });
  await atWork(ben);
  await callMethod(services, 'calls.start', { conversationId: chatId });
  await hear('The printer wrote to us.');
  const { text } = await take(({ system }) => system.stable.startsWith('You are the switchboard'));
  expect(text).toMatch(/Listening agents:\n- \S+ · Ben\nThe person now/);
});

test('an agent that led the call and stepped back can be called on again', async () => {
  const { services, hear, take, chatId, hangUp, mara, ben } = await spokenCall(({ mara, ben }) => [mara, ben]);
  await hangUp();
  services.settings.update({ calls: { floor: { mode: 'on' } } });
  const { callId } = await callMethod(services, 'calls.start', { conversationId: chatId });
  const { hub } = services.calls.live;
  hub.setRole(hub.need(callId), { agentId: ben, role: 'in', by: 'person' });
  hub.setRole(hub.need(callId), { agentId: mara, role: 'listening', by: `agent:${mara}` });
  await hear('The printer wrote to us.');
  const { text } = await take(({ system }) => system.stable.startsWith('You are the switchboard'));
  expect(text).toMatch(/^Lead in the call: \S+ · Ben\nListening agents:\n- \S+ · Mara/);
});
