import { expect, test } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ownPcs } from './two-pcs.ts';

const poll = { timeout: 20_000 };

test('an agent goes on on the person’s other PC with all that it knows, and answers wherever it is asked', async () => {
  const [home, laptop] = await ownPcs();
  const caughtUp = (pc: RuntimeProcess) => pc.withData((db) => db.get("SELECT 1 FROM kv WHERE ns = 'sync.linked'"));
  for (const pc of [home, laptop]) await expect.poll(() => caughtUp(pc), poll).toBeDefined();

  const { id: agentId } = await home.call('agents.create', { name: 'Kim', role: 'Writer' });
  const { id: chatId } = await home.call('chats.create', { title: 'Plans', agentIds: [agentId] });
  const ask = async (pc: RuntimeProcess, body: string) => {
    const answers = () =>
      pc.withData((db) =>
        db.all(
          "SELECT run_id FROM messages WHERE conversation_id = ? AND author_id = ? AND state = 'final' AND kind = 'text'",
          [chatId, agentId],
        ),
      );
    const before = answers().length;
    await pc.call('messages.send', { conversationId: chatId, body });
    await expect.poll(() => answers().length, poll).toBe(before + 1);
    return String(answers().at(-1)?.run_id);
  };
  const ranOn = (pc: RuntimeProcess, runId: string) =>
    pc.withData((db) => db.get('SELECT device_id IS NULL AS own FROM runs WHERE id = ?', [runId])?.own === 1);
  expect(ranOn(home, await ask(home, 'The code word is maple.'))).toBe(true);

  const laptopId = (await home.call('devices.list')).find(({ self }) => !self)?.id;
  await home.call('agents.update', { id: agentId, patch: { deviceId: laptopId } });
  expect(ranOn(laptop, await ask(home, 'What was the code word?'))).toBe(true);
  const context = laptop.withData((db) =>
    db.all("SELECT value FROM kv WHERE ns = 'context-wording' AND key GLOB '*|m[0-9]*'"),
  );
  expect(context.filter(({ value }) => String(value).includes('maple'))).toHaveLength(1);

  await laptop.call('agents.update', {
    id: agentId,
    patch: { deviceId: (await laptop.call('devices.list')).find(({ self }) => !self)?.id },
  });
  expect(ranOn(home, await ask(laptop, 'And where are you now?'))).toBe(true);

  // The other PC has to know, or it would take the agents over once this one is closed.
  await home.call('work.stop');
  const isStopped = async () => (await laptop.call('devices.list')).find(({ self }) => !self)?.caps.workStopped;
  await expect.poll(isStopped, poll).toBe(true);
});
