import { execFileSync } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, existsSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { mebibyte } from '../common/sizes.ts';
import { ScriptedDevice } from '../tests/devices/scripted-device.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { report, timeOf } from './measure.ts';
import { join as joinCompany, until } from './two-pcs.ts';
import { withBareServer, withFolder } from './with-runtime.ts';

const calls = 5000;
const linkedDevices = 50;
const idleMs = 60_000;
const fileMb = 1024;

export async function run(): Promise<void> {
  await sentFile();
  await withFolder(async (folder) => {
    const home = await pc(join(folder, 'home'));
    try {
      await linkedCalls(home);
      await idleLinks(home);
    } finally {
      await home.stop('SIGKILL');
    }
  });
}

/** A device that is linked asks the built runtime how it is, again and again. */
async function linkedCalls(home: RuntimeProcess): Promise<void> {
  const { link } = await joined(home);
  await link.call('ping');
  const linked = await timeOf(async () => {
    for (let n = 0; n < calls; n++) await link.call('ping');
  });
  link.socket.close();
  const echo = `const { WebSocketServer } = require('ws');
    const server = new WebSocketServer({ port: 0, host: '127.0.0.1', perMessageDeflate: false });
    server.on('connection', (socket) => socket.on('message', (data) => {
      const { id } = JSON.parse(data);
      socket.send(JSON.stringify({ id, result: { at: Date.now() } }));
    }));
    server.on('listening', () => console.log(server.address().port));`;
  const bare = await withBareServer([echo], async ({ port }) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}`, { perMessageDeflate: false });
    await once(socket, 'open');
    const ask = async (id: number) => {
      const answer = once(socket, 'message');
      socket.send(JSON.stringify({ id, method: 'ping', params: null }));
      JSON.parse(String((await answer)[0]));
    };
    await ask(0);
    const time = await timeOf(async () => {
      for (let n = 0; n < calls; n++) await ask(n);
    });
    socket.close();
    return time;
  });
  const label = 'a call over a link';
  report('ms', { label, value: linked / calls }, { label: 'over a bare WebSocket', value: bare / calls });
}

async function idleLinks(home: RuntimeProcess): Promise<void> {
  const alone = await cpuMsOf(home, idleMs);
  const { device, user } = await joined(home);
  const links = [];
  for (let n = 0; n < linkedDevices; n++) {
    const one = new ScriptedDevice(device.url);
    links.push(await one.dial({ rows: [device.vouchFor(one, user)] }));
  }
  await Promise.all(links.map((link) => link.call('ping')));
  const linked = await cpuMsOf(home, idleMs);
  for (const { socket } of links) socket.close();
  const label = `CPU of an idle minute with ${linkedDevices} linked devices`;
  report('ms', { label, value: linked }, { label: 'without any', value: alone });
}

/** An agent sends a file to the person's other PC. */
function sentFile(): Promise<void> {
  return withFolder(async (folder) => {
    const addresses = [loopback(), loopback()].join();
    const [home, other] = await Promise.all([
      pc(join(folder, 'home'), addresses),
      pc(join(folder, 'other'), addresses.split(',').reverse().join()),
    ]);
    try {
      for (const each of [home, other]) await until(async () => (await each.call('remote.state')).self.findable);
      await joinCompany(home, other);
      await found(
        () => home.call('devices.list'),
        (list) => list.some(({ self, status }) => !self && status === 'online'),
      );
      const film = join(home.data, 'workspace', 'film.bin');
      writeFileSync(film, '');
      truncateSync(film, fileMb * mebibyte);
      const [agent] = await home.call('agents.list');
      const { id } = await home.call('chats.direct', { memberId: agent?.id });
      // Both see the same disk, so the folder that it comes from is there too.
      const arrived = join(home.data, 'workspace', 'film (2).bin');
      const sent = await timeOf(async () => {
        const args = JSON.stringify({ to: 2, path: 'film.bin' });
        await home.call('messages.send', { conversationId: id, body: `[[tool:devices.send_file ${args}]]` });
        await found(
          async () => existsSync(arrived) && statSync(arrived).size,
          (size) => size === fileMb * mebibyte,
        );
      });
      const bare = await bareCopy(film, join(folder, 'copy'));
      const label = `a file of ${fileMb} MB sent to another PC`;
      report('MB/s', { label, value: (fileMb * 1000) / sent }, { label: 'bare socket', value: (fileMb * 1000) / bare });
    } finally {
      await Promise.all([home.stop('SIGKILL'), other.stop('SIGKILL')]);
    }
  });
}

async function bareCopy(from: string, to: string): Promise<number> {
  const receiver = `const { createWriteStream } = require('node:fs');
    const server = require('node:net').createServer({ allowHalfOpen: true }, (socket) =>
      socket.pipe(createWriteStream(process.argv[1])).on('finish', () => socket.end('done')));
    server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;
  return withBareServer([receiver, to], ({ port }) =>
    timeOf(async () => {
      const socket = connect({ port, host: '127.0.0.1', allowHalfOpen: true });
      const done = once(socket, 'data');
      await pipeline(createReadStream(from), socket);
      await done;
    }),
  );
}

async function pc(data: string, discovery = ''): Promise<RuntimeProcess> {
  const runtime = await RuntimeProcess.start({ data, peer: 'lan', env: { OSTREL_DISCOVERY_TARGETS: discovery } });
  await runtime.call('settings.update', {
    profile: { name: 'Dana', company: 'Acme' },
    devices: { peerPort: 0 },
    onboarding: { completed: true, step: 'done' },
  });
  return runtime;
}

/** One more scripted PC of the owner's, linked. */
async function joined(home: RuntimeProcess) {
  const { myId = '' } = await found(
    async () => (await home.call('remote.state')).self,
    (self) => Boolean(self.myId),
  );
  const own = await found(
    async () => (await home.call('devices.list'))[0],
    (device) => Boolean(device?.addresses[0]),
  );
  const device = new ScriptedDevice(own?.addresses[0] ?? '');
  const asked = await device.ask(myId);
  const request = (await home.call('remote.state')).incoming.find(({ code }) => code === asked.code);
  await home.call('remote.decide', { id: request?.id, accept: true });
  const { grant } = (await device.collect(asked)) as { grant: { me: { user: number } } };
  return { device, user: grant.me.user, link: await device.dial() };
}

async function found<Value>(look: () => Promise<Value>, isIt: (value: Value) => boolean): Promise<Value> {
  for (const end = Date.now() + 300_000; Date.now() < end; await sleep(5)) {
    const value = await look();
    if (isIt(value)) return value;
  }
  throw new Error('What the measurement waits for did not come.');
}

async function cpuMsOf({ child: { pid } }: RuntimeProcess, ms: number): Promise<number> {
  const used = () => {
    const [, times = ''] = execFileSync('cat', [`/proc/${pid}/stat`], { encoding: 'utf8' }).split(') ');
    const fields = times.split(' ');
    return (Number(fields[11]) + Number(fields[12])) * 10;
  };
  const before = used();
  await sleep(ms);
  return used() - before;
}

const loopback = () => `127.${[randomInt(1, 255), randomInt(255), randomInt(1, 255)].join('.')}`;
