import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { joinAs, ownPcs, twoPcs } from './two-pcs.ts';

test('a step on another PC of the person waits for them there, and that PC’s journal says what was done', async () => {
  const [home, laptop] = await ownPcs();
  for (const pc of [home, laptop])
    await expect.poll(async () => (await pc.call('agents.list')).map(({ name }) => name)).toEqual(['Manager']);
  await laptop.call('settings.update', { security: { otherPcs: 'ask' } });
  const { id: agentId } = await home.call('agents.create', { name: 'Mara' });
  const { id: conversationId } = await home.call('chats.direct', { memberId: agentId });
  const write = JSON.stringify({ device: 2, path: 'hello.md', content: 'From home' });
  await home.call('messages.send', { conversationId, body: `[[tool:files.write ${write}]]` });

  const waiting = async () => (await laptop.call('security.requests'))[0];
  await expect
    .poll(waiting)
    .toMatchObject({ agentName: expect.stringMatching(/^Mara \(/), text: expect.stringContaining('From home') });
  // What the agent's own PC has written down of its turn comes here too.
  const here = `SELECT name FROM run_items WHERE kind = 'tool_call' AND run_id IN (SELECT id FROM runs WHERE device_id IS NULL)`;
  const steps = () => laptop.withData((db) => db.all(here));
  expect(steps()).toEqual([]);
  await laptop.call('security.answer', { id: (await waiting())?.id, answer: 'once' });
  await expect.poll(steps).toEqual([{ name: 'files.write' }]);

  const [, other] = await home.call('devices.list');
  await expect(home.call('system.update', { device: other?.id })).rejects.toThrow('without its app window');
});

test('a to-do that comes due is told at each PC of the person', async () => {
  const pcs = await ownPcs();
  const pages = await Promise.all(pcs.map((pc) => pc.connect()));
  for (const page of pages) await page.subscribe('system');
  await pcs[0].call('tasks.addLine', { text: 'Call Max', clientId: 'one', slotAt: Date.now() + 5000 });
  for (const page of pages) {
    const notices = () => page.heard('notify');
    await expect.poll(notices, { timeout: 20_000 }).toMatchObject([{ title: 'Due: Call Max', toast: true }]);
  }
});

test('an agent’s request to join a company is seen there only once the person here has said yes', async () => {
  const [home, laptop] = await twoPcs();
  const code = (await home.call('remote.state')).self.companyId;
  const chat = (await laptop.call('chats.list')).find(({ settings }) => settings.direct);
  const body = `[[tool:devices.connect ${JSON.stringify({ code })}]]`;
  await laptop.call('messages.send', { conversationId: chat?.id, body });
  const asked = async () => (await laptop.call('remote.state')).outgoing;
  await expect.poll(asked).toMatchObject({ status: 'confirm', company: "Dana's firm", code: '' });
  expect((await home.call('remote.state')).incoming).toEqual([]);

  await laptop.call('remote.confirm');
  const [request] = (await home.call('remote.state')).incoming;
  expect(await asked()).toMatchObject({ status: 'waiting', code: request?.code });
});

test('a PC that joins keeps the company’s name, and both find each other again where both have got new addresses', async () => {
  const pcs = await twoPcs();
  await pcs[1].call('settings.update', { profile: { company: 'Called so last' } });
  await joinAs('owner', ...pcs, 'Laptop');
  const names = () => Promise.all(pcs.map(async (pc) => (await pc.call('settings.get')).profile.company));
  await expect.poll(names).toEqual(["Dana's firm", "Dana's firm"]);
  await expect
    .poll(async () => (await pcs[0].call('devices.list')).map(({ status }) => status))
    .toEqual(['online', 'online']);
  await Promise.all(pcs.map((pc) => pc.stop('SIGKILL')));
  // They listen at another port from each start on.
  const again = await Promise.all(pcs.map(({ data, env }) => launchRuntime({ data, env, peer: 'lan' })));
  for (const pc of again)
    await expect.poll(async () => (await pc.call('devices.list')).find(({ self }) => !self)?.status).toBe('online');
});
