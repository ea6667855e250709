import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, onTestFinished } from 'vitest';
import { projectDir } from '../../../scripts/folders.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import { type Host, Lab, onHosts } from './lab.ts';
import { joinCompany, otherPc, setUp } from './two-homes.ts';

const relay = 'ws://10.9.0.10:8787';

/** A meeting server and a STUN server on the internet, at which all these PCs have their place. */
async function metPcs(...hosts: Host[]) {
  const lab = new Lab();
  // Only a nearby server may be spoken to without TLS.
  lab.run('server', 'ip', 'addr', 'add', '10.9.0.10/24', 'dev', 'eth0');
  for (const router of ['router1', 'router2'] as const)
    lab.run(router, 'ip', 'route', 'add', '10.9.0.0/24', 'dev', 'wan');
  const serve = async (...args: string[]) => {
    const [program = '', ...before] = [...lab.on('server'), process.execPath];
    const child = spawn(program, [...before, ...args], { cwd: projectDir, stdio: ['ignore', 'pipe', 'inherit'] });
    onTestFinished(() => void child.kill());
    await once(child.stdout, 'data');
    return child;
  };
  const meetingServer = await serve('dist/runtime/meet.js');
  await serve('tests/peers/network/stun-server.mjs');
  const pcs = await Promise.all(hosts.map((host) => lab.launch(host)));
  for (const pc of pcs) {
    await pc.call('settings.update', { devices: { relay, stun: ['stun:45.9.0.10:3478'] } });
    await expect.poll(async () => (await pc.call('remote.relay')).status).toBe('connected');
  }
  const [home, other, third] = pcs as [RuntimeProcess, RuntimeProcess, RuntimeProcess];
  return { lab, home, other, third, meetingServer };
}

onHosts('PCs of two homes meet at the meeting server, and need it no more once they are linked', async () => {
  const { home, other: away, meetingServer } = await metPcs('home', 'away');
  await setUp(home, 'Dana');
  await joinCompany(away, home, 'companyId');
  await expect.poll(async () => (await otherPc(home))?.status, { timeout: 10_000 }).toBe('online');
  await expect.poll(async () => (await home.call('remote.relay')).relayed).toEqual([]);

  meetingServer.kill('SIGKILL');
  await expect.poll(async () => (await home.call('remote.relay')).status).toBe('error');
  expect((await otherPc(home))?.status).toBe('online');
  expect((await otherPc(away))?.status).toBe('online');
});

onHosts('a new PC that has only a colleague’s beside it joins at the owner’s, far away', async () => {
  const { home: danas, other: anns, third: eves } = await metPcs('away', 'home', 'laptop');
  await setUp(danas, 'Dana');
  await joinCompany(anns, danas, 'companyId', 'Ann');
  await expect.poll(async () => (await anns.call('remote.state')).self.findable).toBe(true);
  await joinCompany(eves, danas, 'companyId', 'Eve');
  expect((await danas.call('people.list')).map(({ name }) => name)).toEqual(['Dana', 'Ann', 'Eve']);
});

onHosts('where routers let nothing straight through, the meeting server carries the link', async () => {
  const { lab, home, other: away } = await metPcs('home', 'away');
  lab.symmetric();
  await setUp(home, 'Dana');
  await joinCompany(away, home, 'myId');
  await expect.poll(async () => (await otherPc(home))?.status, { timeout: 15_000 }).toBe('online');
  const { id } = (await otherPc(home)) ?? {};
  expect((await home.call('remote.relay')).relayed).toEqual([id]);
});

onHosts('a laptop that is taken to another home stays linked', async () => {
  const { lab, home, other: laptop } = await metPcs('home', 'laptop');
  await setUp(home, 'Dana');
  await joinCompany(laptop, home, 'myId');
  await expect.poll(async () => (await otherPc(home))?.status).toBe('online');
  await expect.poll(async () => (await home.call('remote.relay')).relayed).toEqual([]);

  lab.travel();
  await expect.poll(async () => (await laptop.call('remote.relay')).status, { timeout: 90_000 }).toBe('connected');
  const { id: device } = (await otherPc(home)) ?? {};
  const ping = () => home.call('system.update', { device }).then(String, (error: Error) => error.message);
  await expect.poll(ping, { timeout: 60_000 }).toContain('without its app window');
});
