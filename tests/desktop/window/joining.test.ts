import { expect, test } from 'vitest';
import { loopbackAddress } from '../../devices/two-pcs.ts';
import { playApp } from './play-app.ts';
import { playScreen } from './play-screen.ts';

/** The app of a PC, whose company is set up. */
async function pc(name: string, targets: string[]) {
  const screen = await playScreen();
  const app = await playApp(screen.display, { env: { OSTREL_DISCOVERY_TARGETS: targets.join() } });
  const profile = { name, company: `${name}'s firm` };
  await app.call('settings.update', {
    onboarding: { completed: true, step: 'done' },
    profile,
    devices: { peerPort: 0 },
  });
  await expect.poll(async () => (await app.call('remote.state')).self.findable).toBe(true);
  return { app, screen };
}

test('the window of a PC that joins a company goes on in that company, and again after the PC was removed', async () => {
  const [one, other] = [loopbackAddress(), loopbackAddress()];
  const [{ app: home }, { app: laptop, screen }] = await Promise.all([
    pc('Dana', [one, other]),
    pc('Ann', [other, one]),
  ]);
  const { myId } = (await home.call('remote.state')).self;
  const join = async () => {
    // A busy machine may hear the other PC's answer too late.
    const ask = () => laptop.call('remote.connect', { code: myId, name: 'Laptop' }).catch(String);
    await expect.poll(ask, { timeout: 30_000 }).toMatchObject({ status: 'waiting' });
    const [request] = (await home.call('remote.state')).incoming;
    await home.call('remote.decide', { id: request?.id, accept: true, name: 'Laptop' });
    await expect.poll(asked).toBe('compare');
    await laptop.call('remote.confirm');
  };
  const asked = async () => (await laptop.call('remote.state').catch(() => undefined))?.outgoing?.status;
  await join();
  await expect.poll(asked, { timeout: 30_000 }).toBe('accepted');

  // What is written in the window reaches the company, and so the runtime.
  const { id } = (await home.call('chats.list')).find(({ settings }) => settings.direct)!;
  const write = async (text: string) => {
    await laptop.sees('atChat', id);
    screen.hands('type', text);
    await laptop.sees('typed', text);
    screen.hands('key', 'Return');
    const atHome = async () => (await home.call('messages.list', { conversationId: id })).map(({ body }) => body);
    await expect.poll(atHome, { timeout: 30_000 }).toContain(text);
  };
  await write('written on the laptop');

  const linked = async () =>
    (await home.call('devices.list')).filter(({ self, status }) => !self && status === 'online');
  await home.call('devices.revoke', { id: (await linked())[0]?.id });
  await expect.poll(() => laptop.call('work.state')).toMatchObject({ removed: true });
  await join();
  await expect.poll(linked, { timeout: 30_000 }).toHaveLength(1);
  expect(await laptop.call('work.state')).toMatchObject({ stopped: false });
  await write('written after the return');
}, 240_000);
