import { expect, test } from 'vitest';
import type { RpcClient } from '../support/rpc-client.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { joinAs, ownPcs, pcsOfOneNetwork } from './two-pcs.ts';

const poll = { timeout: 15_000 };
const live = async (page: RpcClient) => (await page.call('calls.live')).calls;
const spoken = (callId: string) => ({ source: 'endpoint', live: true, call: callId });

async function ring(pc: RuntimeProcess, conversationId: string, why: string) {
  const body = `[[tool:chat.call ${JSON.stringify({ why })}]]`;
  await pc.call('messages.send', { conversationId, body });
}

test('an agent’s ring sounds at all PCs of the person, and is over everywhere once one of them takes it', async () => {
  const pcs = await ownPcs();
  const [home] = pcs;
  const { id: mara } = await home.call('agents.create', { name: 'Mara' });
  const { id: conversationId } = await home.call('chats.direct', { memberId: mara });
  const pages = await Promise.all(pcs.map((pc) => pc.connect()));
  const [here, there] = pages as [RpcClient, RpcClient];
  await there.subscribe('chats');
  const both = async () =>
    (await Promise.all(pages.map(live))).map(([call]) => call && `${call.state} ${call.device ?? call.why}`);
  const saidIn = async (chatId: string) =>
    (await home.call('messages.list', { conversationId: chatId })).map(({ body }) => body).join('\n');
  await ring(home, conversationId, 'The door');
  await expect.poll(both, poll).toEqual(['ringing The door', 'ringing The door']);
  const callId = (await live(here))[0]?.callId ?? '';

  expect(await there.call('calls.start', { conversationId, callId })).toMatchObject({ say: 'The door' });
  await expect.poll(both, poll).toEqual(['running Laptop', 'running Laptop']);
  await expect(here.call('calls.state', { callId })).rejects.toThrow('No live call');
  const { id: ben } = await home.call('agents.create', { name: 'Ben' });
  const { id: bens } = await home.call('chats.direct', { memberId: ben });
  await ring(home, bens, 'The van');
  await expect.poll(() => saidIn(bens), poll).toContain('They are in a call on another PC right now.');

  const moved = await here.call('calls.start', { conversationId, callId, takeover: true });
  await expect.poll(async () => (await live(there))[0]?.holder, poll).toBe(moved.holder);
  await expect(there.call('calls.state', { callId })).rejects.toThrow('No live call');
  await here.call('calls.end', { callId });
  await expect.poll(both, poll).toEqual([undefined, undefined]);

  await ring(home, conversationId, 'The roof');
  await expect.poll(both, poll).toEqual(['ringing The roof', 'ringing The roof']);
  await there.call('calls.decline', { callId: (await live(there))[0]?.callId });
  await expect.poll(both, poll).toEqual([undefined, undefined]);
  await expect
    .poll(() => saidIn(conversationId), poll)
    .toContain('The person declined my call about "The roof" on Laptop.');
}, 120_000);

test('a member’s PC hears of the calls of its person’s chats alone, and they speak there as themselves', async () => {
  const [home, anns] = (await pcsOfOneNetwork(['Dana', 'Ann'])) as [RuntimeProcess, RuntimeProcess];
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: mara } = await home.call('agents.create', { name: 'Mara' });
  const create = async (people: string[]) =>
    (await home.call('chats.create', { title: 'Launch', agentIds: [mara], people })).id;
  const [closed, shared] = [await create([]), await create([ann])];
  const [here, there] = await Promise.all([home.connect(), anns.connect()]);
  const { callId: own } = await here.call('calls.start', { conversationId: closed });
  const { callId } = await here.call('calls.start', { conversationId: shared });
  const hers = async () => (await live(there)).map((call) => `${call.callId} ${call.device}`);
  await expect.poll(hers, poll).toEqual([expect.stringContaining(callId)]);
  await here.call('calls.end', { callId: own });

  // She joins, though she asks for the call itself.
  const joins = { conversationId: shared, callId, takeover: true };
  expect(await there.call('calls.start', joins)).toMatchObject({ joined: true, apart: true });
  await expect.poll(hers, poll).toEqual([`${callId} Dana and Ann`]);
  const say = (body: string, call: string) =>
    there.call('messages.send', { conversationId: shared, body, speech: spoken(call) });
  await say('Is the van packed?', callId);
  const heard = async () => (await here.call('calls.state', { callId })).caption.map(({ name, text }) => [name, text]);
  await expect.poll(heard, poll).toContainEqual(['Ann', 'Is the van packed?']);
  const answers = async () =>
    (await anns.call('messages.list', { conversationId: shared })).filter(({ authorId }) => authorId === mara);
  await expect.poll(answers, poll).toMatchObject([{ body: expect.stringContaining('Ann said: "Is the van packed?"') }]);
  for (const page of [here, there]) await page.call('calls.end', { callId });
  await expect.poll(() => live(here), poll).toEqual([]);

  // In a call of her own, the company's agent answers from where it works.
  const { callId: annsCall } = await there.call('calls.start', { conversationId: shared });
  await say('And the boxes?', annsCall);
  const atHome = async () =>
    (await home.call('messages.list', { conversationId: shared })).filter(({ runId }) => runId).map(({ body }) => body);
  await expect.poll(atHome, poll).toContainEqual(expect.stringContaining('And the boxes?'));
  expect(await live(here)).toEqual([]);
  await there.call('calls.end', { callId: annsCall });

  // One that works on her PC rings her there, and not the owner.
  const annsPc = (await home.call('devices.list')).find((pc) => pc.kind === 'pc' && pc.personId === ann)?.id;
  await home.call('agents.update', { id: mara, patch: { deviceId: annsPc } });
  const { id: direct } = await anns.call('chats.direct', { memberId: mara });
  await expect.poll(async () => (await anns.call('agents.get', { id: mara })).deviceId, poll).toBeUndefined();
  await ring(anns, direct, 'The boxes');
  await expect.poll(() => live(there), poll).toMatchObject([{ state: 'ringing', why: 'The boxes' }]);
  expect(await live(here)).toEqual([]);
}, 120_000);

test('an agent’s turn speaks into a call, sees what is shared there, and leaves it', async () => {
  const runtime = await launchRuntime();
  const { id: mara } = await runtime.call('agents.create', { name: 'Mara' });
  const { id: ben } = await runtime.call('agents.create', { name: 'Ben' });
  const create = (agentIds: string[]) => runtime.call('chats.create', { title: 'Launch', agentIds });
  const [{ id: room }, { id: work }] = [await create([mara, ben]), await create([mara])];
  const page = await runtime.connect();
  await page.subscribe('chats', `chat:${room}`);
  const { callId } = await page.call('calls.start', { conversationId: room });
  await page.call('calls.share', { callId, kind: 'screen' });
  const frame = { mime: 'image/png', dataBase64: 'iVBORw0KGgo=', width: 4, height: 3, at: Date.now() };
  page.onEvent = ({ event, data }) => {
    const { requestId } = data as { requestId: number };
    if (event === 'calls.look') void page.call('calls.lookFrame', { requestId, frames: [frame] });
  };

  const steps = {
    'call.say': { text: 'The build is green.' },
    'call.look': {},
    'call.invite': { agents: ['Ben'], why: 'He built it' },
    'call.leave': { to: 'out' },
  };
  const body = Object.entries(steps).map(([name, args]) => `[[tool:${name} ${JSON.stringify(args)}]]`);
  await runtime.call('messages.send', { conversationId: work, body: body.join(' ') });
  const answer = async () => (await runtime.call('messages.list', { conversationId: work })).at(-1)?.body;
  await expect.poll(answer, poll).toMatch(/queued.*Screen of the person.*"added":\["Ben"\].*"role":"out"/s);
  expect(await page.call('calls.state', { callId })).toMatchObject({
    agents: [{ role: 'out' }, { name: 'Ben', role: 'in', by: `agent:${mara}` }],
    caption: [{ text: 'The build is green.' }],
  });
});
