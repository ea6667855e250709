import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { deferred } from '../../common/deferred.ts';
import { shellAddress } from '../../common/desktop/shell-addresses.ts';
import { Workshops } from '../../desktop/platform/chromium/workshops.ts';
import { emptyEnvironment } from '../support/empty-machine.ts';
import { tempFolder } from '../support/temp-folder.ts';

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
  const folder = tempFolder();
  const workshops = new Workshops({ env: emptyEnvironment(join(folder, 'home')), profile: join(folder, 'browser') });
  onTestFinished(async () => {
    await workshops.close();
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
