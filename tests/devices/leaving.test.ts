import { randomInt } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { asObject } from '../../common/json.ts';
import { colleagueToken } from '../support/colleague.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { joinAs, pcsOfOneNetwork, sayYes, twoPcs } from './two-pcs.ts';

const poll = { timeout: 30_000 };
const again = ({ data, env }: RuntimeProcess) => launchRuntime({ data, env, peer: 'lan' });
const personAt = async (pc: RuntimeProcess) => (await pc.call('people.list')).find(({ name }) => name === 'Ann');

/** Dana's two PCs, and Ann's. */
async function start(): Promise<[RuntimeProcess, RuntimeProcess, RuntimeProcess]> {
  const pcs = await pcsOfOneNetwork(['Dana', 'Laptop', 'Ann']);
  const [home, laptop, anns] = pcs as [RuntimeProcess, RuntimeProcess, RuntimeProcess];
  await joinAs('owner', home, laptop, 'Laptop');
  await joinAs('member', home, anns, 'Ann');
  for (const pc of pcs)
    await expect
      .poll(async () => (await pc.call('devices.list')).filter(({ status }) => status === 'online').length, poll)
      .toBe(3);
  return [home, laptop, anns];
}

test.each(['linked', 'apart'])(
  'the owner hears once that somebody has left while %s, and has their work back',
  async (was) => {
    const [first, laptop, hers] = await start();
    let [home, anns] = [first, hers];
    const ann = (await personAt(home))?.id ?? '';
    const { id: taskId } = await home.call('tasks.create', { title: 'Print', to: ann });
    await expect.poll(async () => (await anns.call('tasks.list')).map(({ id }) => id), poll).toContain(taskId);
    let page = await home.connect();
    if (was === 'apart') {
      const peerPort = randomInt(20_000, 30_000);
      await home.call('settings.update', { devices: { peerPort } });
      const known = async () => (await anns.call('devices.list')).flatMap(({ addresses }) => addresses).join();
      await expect.poll(known, poll).toContain(`:${peerPort}`);
      for (const pc of [home, laptop]) await pc.stop();
    }
    if (was === 'linked') await page.subscribe('system');
    await anns.call('devices.leave');
    expect(await anns.call('work.state')).toMatchObject({ left: true });
    if (was === 'apart') {
      await anns.stop();
      home = await again(home);
      page = await home.connect();
      await page.subscribe('system');
      anns = await again(anns);
    }

    await expect.poll(() => personAt(home), poll).toMatchObject({ status: 'revoked' });
    await expect.poll(() => home.call('tasks.get', { id: taskId }), poll).not.toMatchObject({ assigneeId: ann });
    expect(await home.call('tasks.get', { id: taskId })).toMatchObject({ status: 'open' });
    await sleep(6000);
    const titles = page.heard('notify').map((notice) => asObject(notice).title);
    expect(titles.filter((title) => title === 'Ann has left the company')).toHaveLength(1);
  },
  120_000,
);

test.each(['the same person', 'somebody new'])(
  'who left and comes back as %s finds no chat that looks alive and is not',
  async (who) => {
    const [home, anns] = await twoPcs();
    await joinAs('member', home, anns, 'Ann');
    const ann = (await personAt(home))?.id ?? '';
    const direct = (await home.call('chats.direct', { memberId: ann })).id;
    const { id: shared } = await home.call('chats.create', { title: 'Launch', agentIds: [], people: [ann] });
    const { id: taskId } = await home.call('tasks.create', { title: 'Print', to: ann });
    const say = (pc: RuntimeProcess, conversationId: string, body: string) =>
      pc.call('messages.send', { conversationId, body });
    const linesIn = (pc: RuntimeProcess) => () =>
      pc.withData((db) => db.all('SELECT body FROM messages').map(({ body }) => body));
    for (const id of [direct, shared]) await say(home, id, `Hello in ${id}`);
    await expect
      .poll(linesIn(anns), poll)
      .toEqual(expect.arrayContaining([direct, shared].map((id) => `Hello in ${id}`)));
    await expect.poll(async () => (await anns.call('tasks.list')).map(({ id }) => id), poll).toContain(taskId);
    await home.call('people.revoke', { id: ann });
    await expect.poll(() => anns.call('work.state'), poll).toMatchObject({ left: true });

    const { companyId } = (await home.call('remote.state')).self;
    await anns.call('remote.connect', { code: companyId, name: 'Ann' });
    const [request] = (await home.call('remote.state')).incoming;
    const whose = who === 'somebody new' ? { newPerson: { name: 'Ann' } } : { personId: ann };
    await home.call('remote.decide', { id: request?.id, accept: true, ...whose });
    await sayYes(anns);
    await expect.poll(async () => (await anns.call('remote.state')).outgoing?.status).toBe('accepted');
    await anns.stop();
    const back = await again(anns);
    const online = async () => (await home.call('devices.list')).filter(({ status }) => status === 'online').length;
    await expect.poll(online, poll).toBe(2);

    if (who === 'the same person') {
      expect((await home.call('people.list')).filter(({ name }) => name === 'Ann')).toMatchObject([
        { status: 'active' },
      ]);
      const listed = async () => (await back.call('chats.list')).map(({ id }) => id);
      await expect.poll(listed, poll).toEqual(expect.arrayContaining([direct, shared]));
      for (const id of [direct, shared]) {
        await say(home, id, `Welcome to ${id}`);
        await expect.poll(linesIn(back), poll).toContain(`Welcome to ${id}`);
        await say(back, id, `Back in ${id}`);
        await expect.poll(linesIn(home), poll).toContain(`Back in ${id}`);
      }
      expect((await home.call('chats.direct', { memberId: ann })).id).toBe(direct);
      const onHerPhone = await home.call('messages.list', { conversationId: direct }, colleagueToken(home, ann));
      expect(onHerPhone.map(({ body }) => body)).toContain(`Hello in ${direct}`);
    } else {
      for (const id of [direct, shared])
        await expect(say(back, id, 'To nobody')).rejects.toThrow('Only members can post');
      const { id: anew } = await back.call('chats.direct', { memberId: 'owner' });
      expect(anew).not.toBe(direct);
      await say(back, anew, 'Hello again');
      await expect.poll(linesIn(home), poll).toContain('Hello again');
    }
    expect((await back.call('tasks.list')).map(({ id }) => id)).not.toContain(taskId);
  },
  120_000,
);
