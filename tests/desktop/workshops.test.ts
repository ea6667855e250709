import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readlinkSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { deferred } from '../../common/deferred.ts';
import { shellAddress, wholeAnswerLimit } from '../../common/desktop/shell-addresses.ts';
import { minuteMs } from '../../common/time/durations.ts';
import type { Timers } from '../../common/time/timers.ts';
import { Workshops } from '../../desktop/platform/chromium/workshops.ts';
import { emptyEnvironment } from '../support/empty-machine.ts';
import { ManualClock } from '../support/manual-clock.ts';
import { ManualTimers } from '../support/manual-timers.ts';
import { tempFolder } from '../support/temp-folder.ts';

function openWorkshops(options: { timers?: Timers } = {}) {
  const folder = tempFolder();
  const temporary = join(folder, 'tmp');
  mkdirSync(temporary);
  const profile = join(folder, 'browser');
  const env = { ...emptyEnvironment(join(folder, 'home')), TMPDIR: temporary };
  const workshops = new Workshops({ env, profile, ...options });
  onTestFinished(() => workshops.close());
  return {
    workshops,
    left: () => readdirSync(temporary),
    browserPid: () => Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1)),
  };
}

/** What a file could have its page do that no rule for requests covers. */
const hostileScript = (place: string) => `
  const call = async (url) => {
    const peer = new RTCPeerConnection({ iceServers: [{ urls: url, username: 'a', credential: 'b' }] });
    peer.createDataChannel('secrets');
    const done = new Promise((resolve) => (peer.onicegatheringstatechange = () => peer.iceGatheringState === 'complete' && resolve()));
    await peer.setLocalDescription(await peer.createOffer());
    await done;
  };
  const socket = new WebSocket('ws://${place}');
  const refused = new Promise((resolve) => (socket.onerror = socket.onopen = resolve));
  Promise.all([refused, call('stun:${place}'), call('turn:${place}?transport=tcp')]).then(() => fetch('/done'));`;

test('a page in the hands of a hostile file reaches nothing outside', async () => {
  const visits: string[] = [];
  const tcp = createServer((socket) => {
    visits.push('tcp');
    socket.on('error', () => {}).destroy();
  }).listen(0, '127.0.0.1');
  await once(tcp, 'listening');
  const { port } = tcp.address() as AddressInfo;
  const udp = createSocket('udp4', () => visits.push('udp')).bind(port, '127.0.0.1');
  await once(udp, 'listening');
  const { workshops } = openWorkshops();
  onTestFinished(() => {
    tcp.close();
    udp.close();
  });

  const done = deferred<void>();
  const page = await workshops.open({
    scripts: true,
    async serve({ url }) {
      if (url.endsWith('/done')) done.resolve();
      const body = `<!doctype html><script>${hostileScript(`127.0.0.1:${port}`)}</script>`;
      return { status: 200, headers: { 'Content-Type': 'text/html' }, body };
    },
  });
  await page.load(shellAddress('ot-file', 'worker'));
  await done.promise;
  expect(visits).toEqual([]);
});

test('a browser that hangs is replaced, and leaves nothing in the folder for temporary files', async () => {
  const timers = new ManualTimers(new ManualClock());
  const { workshops, left, browserPid } = openWorkshops({ timers });
  const wanted = { scripts: false, serve: async () => ({ status: 200 }) };
  const page = await workshops.open(wanted);
  const gone = new Promise<void>((resolve) => page.onGone(resolve));
  process.kill(browserPid(), 'SIGSTOP');
  const hung = workshops.open(wanted).catch((error) => error);
  await timers.pass(minuteMs);
  expect(await hung).toBeInstanceOf(Error);
  await gone;
  const next = await workshops.open(wanted);
  await next.load(shellAddress('ot-file', 'worker'));
  await workshops.close();
  expect(left()).toEqual([]);
});

test('an answer too large for the browser fails by itself', async () => {
  const { workshops } = openWorkshops();
  const heard = deferred<string>();
  const script = `fetch('/large').then(({ status }) => fetch('/heard', { method: 'POST', body: String(status) }))`;
  const page = await workshops.open({
    scripts: true,
    async serve({ url, body }) {
      if (url.endsWith('/large')) return { status: 200, body: new Uint8Array(wholeAnswerLimit + 1) };
      if (url.endsWith('/heard')) heard.resolve(Buffer.from(body ?? '').toString());
      const headers = { 'Content-Type': 'text/html' };
      return { status: 200, headers, body: `<!doctype html><script>${script}</script>` };
    },
  });
  await page.load(shellAddress('ot-file', 'worker'));
  expect(await heard.promise).toBe('500');
});
