import type { RemoteInfo, Socket } from 'node:dgram';
import { EventEmitter, once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { PortMapper } from './port-mapper.ts';

const router = '192.168.1.1';
const wan = 'urn:schemas-upnp-org:service:WANIPConnection:2';
const description = (control: string) =>
  `<root><service><serviceType>urn:x:Layer3</serviceType><controlURL>/x</controlURL></service>
  <service><serviceType> ${wan} </serviceType><controlURL>${control}</controlURL></service></root>`;

type Datagram = [from: string, bytes: Iterable<number>];
type Hears = (message: Buffer, port: number) => Datagram[];

interface Page {
  status?: number;
  headers?: Record<string, string>;
  body?: string;
}

/** This PC is 192.168.1.10. What it sends to the router's web server arrives at a real one. */
async function network(hears: Hears, serve: (path: string, action: string, body: string) => Page = () => ({})) {
  const web = createServer(async (request, response) => {
    const body = (await request.toArray()).join('');
    const action = String(request.headers.soapaction ?? '').replace(/.*#|"/g, '');
    const page = serve(request.url ?? '', action, body);
    response.writeHead(page.status ?? 200, page.headers).end(page.body);
  });
  await once(web.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void web.close());
  const { port: webPort } = web.address() as AddressInfo;
  const udp = () => {
    const socket = new EventEmitter();
    return Object.assign(socket, {
      send(message: Buffer, port: number, host: string) {
        const answers = host === router ? hears(message, port) : [];
        for (const [address, bytes] of answers)
          queueMicrotask(() => socket.emit('message', Buffer.from([...bytes]), { address } as RemoteInfo));
      },
      bind() {
        queueMicrotask(() => socket.emit('listening'));
        return socket;
      },
      setMulticastInterface() {},
      close() {},
    }) as unknown as Socket;
  };
  const log = memoryLog();
  const eth0 = [{ family: 'IPv4', address: '192.168.1.10', netmask: '255.255.255.0' } as NetworkInterfaceInfo];
  const asked: string[] = [];
  const mapper = new PortMapper(log, {
    routes: async () => [router],
    interfaces: () => ({ eth0 }),
    udp,
    fetch: (url, request) => {
      asked.push(String(url));
      return fetch(String(url).replace(/^http:\/\/[^/]+/, `http://127.0.0.1:${webPort}`), request);
    },
  });
  return { mapper, asked, log, results: () => log.entries.flatMap(({ fields }) => fields?.result ?? []) };
}

const answerHead = (opcode: number) => [0, 128 + opcode, 0, 0, 0, 0, 0, 1];
const uint = (value: number) => [24, 16, 8, 0].map((shift) => (value >>> shift) & 255);
const outsideAddress = (address: string): Hears => {
  return (message, port) =>
    port === 5351 && message.length === 2 ? [[router, [...answerHead(0), ...address.split('.').map(Number)]]] : [];
};
const ssdp = (location: string): Datagram => [router, Buffer.from(`HTTP/1.1 200 OK\r\nLOCATION: ${location}\r\n\r\n`)];
/** Behind another NAT for NAT-PMP, which then costs no wait; UPnP answers as given. */
const upnpOnly = (...answers: Datagram[]): Hears => {
  return (message, port) => (port === 1900 ? answers : outsideAddress('100.64.3.4')(message, port));
};

test('a router with NAT-PMP gives the port it has free, and takes it back', async () => {
  const mapped = new Map<number, [port: number, lease: number]>();
  const { mapper } = await network((message, port) => {
    if (port !== 5351 || message.length === 2) return outsideAddress('45.9.0.2')(message, port);
    const [inside, outside, lease] = [message.readUInt16BE(4), message.readUInt16BE(6), message.readUInt32BE(8)];
    const granted = mapped.has(outside) || lease === 0 ? outside : outside + 1;
    if (lease === 0) mapped.delete(outside);
    else mapped.set(granted, [inside, lease]);
    const answer = [...answerHead(2), ...uint(inside * 65_536 + granted), ...uint(lease)];
    // Somebody else in the network is quicker, and names a port of his own.
    return [
      ['192.168.1.66', [...answerHead(2), ...uint(666), ...uint(lease)]],
      [router, answer],
    ];
  });
  const mapping = await mapper.map(47_812);
  expect(mapping).toMatchObject({ url: 'http://45.9.0.2:47813', via: 'nat-pmp', lease: 3600 });
  expect([...mapped]).toEqual([[47_813, [47_812, 3600]]]);
  await mapping?.remove();
  expect(mapped.size).toBe(0);
});

test('a router with UPnP gives the second PC of a home a port of its own', async () => {
  const mapped = new Map([['47812', '192.168.1.9']]);
  const { mapper, results } = await network(
    upnpOnly(['192.168.1.5', ssdp('http://192.168.1.5/tv.xml')[1]], ssdp(`http://${router}:5000/igd.xml`)),
    (path, action, body) => {
      const value = (name: string) => new RegExp(`<${name}>(.*?)<`).exec(body)?.[1] ?? '';
      if (path === '/igd.xml') return { body: description('/control') };
      if (action === 'GetExternalIPAddress') return { body: '<NewExternalIPAddress> 45.9.0.2 </NewExternalIPAddress>' };
      const outside = value('NewExternalPort');
      if (action === 'DeletePortMapping') return mapped.delete(outside) ? {} : { status: 500 };
      if (mapped.has(outside)) return { status: 500, body: '<errorCode>718</errorCode>' };
      mapped.set(outside, `${value('NewInternalClient')}:${value('NewInternalPort')}`);
      return {};
    },
  );
  const mapping = await mapper.map(47_812);
  expect(mapping).toMatchObject({ url: 'http://45.9.0.2:47822', via: 'upnp', lease: 3600 });
  expect(mapped.get('47822')).toBe('192.168.1.10:47812');
  expect(results()).toEqual(['router behind another NAT', 'mapped']);
  await mapping?.remove();
  expect([...mapped.keys()]).toEqual(['47812']);
});

const found = upnpOnly(ssdp(`http://${router}:5000/igd.xml`));
const xml = (body: string) => () => ({ body });

test.each([
  ['leads to another host', found, xml(description('http://192.168.1.5/control')), 'control URL on another host'],
  ['sends on', found, () => ({ status: 302, headers: { location: '/b' } }), 'no WAN service'],
  ['never ends', found, xml(`${description('/control')}${' '.repeat(300_000)}`), 'no WAN service'],
  ['says nonsense', found, xml('<service><serviceType><<<>'), 'no WAN service'],
  [
    'has no address outside',
    found,
    (path: string) => xml(path === '/igd.xml' ? description('/c') : '<NewExternalIPAddress>8.8</')(),
    'router behind another NAT',
  ],
])('a router that %s gives no mapping', async (_, hears, serve, result) => {
  const { mapper, asked, results } = await network(hears, serve);
  expect(await mapper.map(47_812)).toBeUndefined();
  expect(results().at(-1)).toBe(result);
  expect(asked.filter((url) => !url.startsWith(`http://${router}:5000/`))).toEqual([]);
});

test('a silent network costs a few seconds, and is logged once', async () => {
  const { mapper, log } = await network((_, port) => (port === 1900 ? [ssdp('http://192.168.1.5/tv.xml')] : []));
  useFakeTimers();
  for (const _ of [1, 2]) {
    const attempt = mapper.map(47_812);
    await vi.advanceTimersByTimeAsync(4000);
    expect(await attempt).toBeUndefined();
  }
  expect(log.entries.map(({ fields }) => fields)).toEqual([
    { step: 'router', from: 'system', count: 1 },
    { step: 'nat-pmp', gateway: 1, result: 'no answer' },
    { step: 'upnp', ssdp: 'router subnet', others: 1, result: 'answers only from devices that are not the router' },
  ]);
});
