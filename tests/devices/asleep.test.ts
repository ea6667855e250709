import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ownPcs } from './two-pcs.ts';

const poll = { timeout: 80_000 };
/** No busy machine holds a process up for so long. */
const nightMs = 20_000;
/** A laptop that wakes may find its network late, and a model of its own at once. */
const aloneMs = 20_000;

test('what an agent was answering as its PC fell asleep is answered once, by the PC that took it over', async () => {
  const [atFirst, laptop] = await ownPcs({ env: { OSTREL_FAKE_PACE_MS: '3000' } });
  const caughtUp = (pc: RuntimeProcess) => pc.withData((db) => db.get("SELECT 1 FROM kv WHERE ns = 'sync.linked'"));
  for (const pc of [atFirst, laptop]) await expect.poll(() => caughtUp(pc), poll).toBeDefined();
  const devices = await atFirst.call('devices.list');
  const idOf = (isHome: boolean) => devices.find(({ self }) => (self === true) === isHome)?.id;
  const { id: agentId } = await atFirst.call('agents.create', { name: 'Kim', role: 'Writer' });
  await atFirst.call('agents.update', { id: agentId, patch: { deviceId: idOf(false) } });
  const { id: chatId } = await atFirst.call('chats.create', { title: 'Plans', agentIds: [agentId] });
  await atFirst.call('messages.send', { conversationId: chatId, body: 'When is the meeting?' });
  const runs = (pc: RuntimeProcess) =>
    pc.withData((db) =>
      db.all('SELECT status, error FROM runs WHERE agent_id = ? AND device_id IS NULL ORDER BY started_at', [agentId]),
    );
  const lines = (pc: RuntimeProcess) =>
    pc.withData((db) => db.all('SELECT state, body FROM messages WHERE author_id = ? ORDER BY seq', [agentId]));
  await expect.poll(() => lines(laptop), poll).toMatchObject([{ state: 'streaming' }]);

  const isRead = () => atFirst.withData((db) => db.all("SELECT 1 FROM context_items WHERE ref GLOB 'msg:*'").length);
  await expect.poll(isRead, poll).toBe(1);
  laptop.child.kill('SIGSTOP');
  const night = sleep(nightMs);
  let home = atFirst;
  try {
    // It would take the laptop's silence for a slow network for a while.
    await atFirst.stop('SIGKILL');
    home = await launchRuntime({ data: atFirst.data, port: atFirst.port, peer: 'lan', env: atFirst.env });
    await home.call('agents.update', { id: agentId, patch: { deviceId: idOf(true) } });
    await expect.poll(() => runs(home), poll).toMatchObject([{ status: 'done' }]);
    await night;
    home.child.kill('SIGSTOP');
    laptop.child.kill('SIGCONT');
    await sleep(aloneMs);
  } finally {
    for (const pc of [home, laptop]) pc.child.kill('SIGCONT');
  }
  const hasLeft = () => laptop.log().some(({ msg }) => msg === 'agent moved away');
  await expect.poll(hasLeft, poll).toBe(true);
  const waiting = "SELECT agent_id FROM wakes UNION ALL SELECT key FROM kv WHERE ns = 'wakes.sent'";
  await expect.poll(() => laptop.withData((db) => db.all(waiting)), poll).toEqual([]);
  await home.call('messages.send', { conversationId: chatId, body: 'Thank you' });
  await expect.poll(() => runs(home), poll).toMatchObject([{ status: 'done' }, { status: 'done' }]);
  expect(runs(laptop)).toMatchObject([{ status: 'interrupted', error: 'I moved to another PC.' }]);
  const answers = [/When is the meeting/, /Thank you/].map((body) => ({ body: expect.stringMatching(body) }));
  for (const pc of [home, laptop])
    await expect.poll(() => lines(pc), poll).toEqual(answers.map((line) => ({ ...line, state: 'final' })));
}, 300_000);
