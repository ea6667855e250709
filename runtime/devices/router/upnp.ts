// UPnP Internet Gateway Device: a search by datagram, a description in XML, and calls over HTTP.
import type { Socket } from 'node:dgram';
import { once } from 'node:events';
import { attempt } from '../../../common/attempt.ts';
import { bodyWithin } from '../../net/outgoing/bytes-within.ts';
import { isPublicAddress } from '../../net/outgoing/public-fetch.ts';
import { addressFacing, localAddressFor } from './gateways.ts';
import type { Attempt, Mapping } from './port-mapper.ts';
import { answerMs, udpExchange } from './udp-exchange.ts';

const searchPort = 1900;
const searchGroup = '239.255.255.250';
const maxAnswerBytes = 256 * 1024;
const portTaken = '718';
const searchLines = [
  'M-SEARCH * HTTP/1.1',
  `HOST: ${searchGroup}:${searchPort}`,
  'MAN: "ssdp:discover"',
  'MX: 1',
  'ST: urn:schemas-upnp-org:device:InternetGatewayDevice:1',
];

interface WanService {
  type: string;
  control: string;
}

interface WebAnswer {
  ok: boolean;
  text: string;
}

export async function mapByUpnp(tools: Attempt, port: number, gateways: string[]): Promise<Mapping | undefined> {
  const { interfaces, lease } = tools;
  const { location, others, ssdp } = await findRouter(tools, gateways);
  const fail = (result: string, facts = {}) => {
    tools.note('upnp', result, { ssdp, ...facts });
    return undefined;
  };
  if (!location)
    return fail(others > 0 ? 'answers only from devices that are not the router' : 'no answer', { others });
  const description = await askWeb(tools, location);
  const service = findWanService(description?.ok ? description.text : '', location);
  if (!service) return fail('no WAN service');
  if (httpHostOf(service.control) !== httpHostOf(location)) return fail('control URL on another host');
  const client = localAddressFor(httpHostOf(location), interfaces);
  if (!client) return fail('no address of this PC');

  const found = await soapCall(tools, service, 'GetExternalIPAddress', {});
  const address = found?.ok && /<NewExternalIPAddress>([^<]*)</i.exec(found.text)?.[1]?.trim();
  if (!address) return fail('no outside address');
  if (!isPublicAddress(address)) return fail('router behind another NAT');

  const outside = await addMapping(tools, service, { port, client });
  if (!outside) return fail('mapping refused');
  fail('mapped');
  const removal = { NewRemoteHost: '', NewExternalPort: outside, NewProtocol: 'TCP' };
  return {
    url: `http://${address}:${outside}`,
    via: 'upnp',
    lease,
    remove: async () => void (await soapCall(tools, service, 'DeletePortMapping', removal)),
  };
}

/** Gives the outside port. */
async function addMapping(
  tools: Attempt,
  service: WanService,
  { port, client }: { port: number; client: string },
): Promise<number | undefined> {
  for (const outside of outsidePorts(port, client)) {
    const answer = await soapCall(tools, service, 'AddPortMapping', {
      NewRemoteHost: '',
      NewExternalPort: outside,
      NewProtocol: 'TCP',
      NewInternalPort: port,
      NewInternalClient: client,
      NewEnabled: 1,
      NewPortMappingDescription: 'Tamsel peer',
      NewLeaseDuration: tools.lease,
    });
    if (answer?.ok) return outside;
    if (!answer?.text.includes(`<errorCode>${portTaken}</errorCode>`)) return undefined;
  }
  return undefined;
}

/** Another PC of the network may have the port's own number. The rest are the same at every try, so none is left behind. */
function outsidePorts(port: number, client: string): number[] {
  const host = Number(client.split('.').at(-1));
  const lowest = 1024;
  const wrapped = (number: number) => (number > 65_535 ? lowest + (number - 65_536) : number);
  return [port, wrapped(port + host), wrapped(port + 256 + host)];
}

interface Search {
  /** Of the router's description. */
  location?: string;
  /** Answers of devices that are not the router. */
  others: number;
  /** From where it was searched. */
  ssdp: 'router subnet' | 'default';
}

async function findRouter(tools: Attempt, gateways: string[]): Promise<Search> {
  const facing = gateways[0] && addressFacing(gateways[0], tools.interfaces);
  const bound = facing ? await boundSocket(tools.udp, facing) : undefined;
  const socket = bound ?? tools.udp();
  let others = 0;
  const accept = (answer: Buffer) => {
    const location = /^location:\s*(\S+)/im.exec(answer.toString('latin1'))?.[1];
    if (location && gateways.includes(httpHostOf(location))) return location;
    if (location) others++;
    return undefined;
  };
  try {
    const location = await udpExchange(socket, {
      to: { host: searchGroup, port: searchPort },
      also: gateways.map((host) => ({ host, port: searchPort })),
      message: Buffer.from(`${searchLines.join('\r\n')}\r\n\r\n`),
      accept,
    });
    return { location, others, ssdp: bound ? 'router subnet' : 'default' };
  } finally {
    socket.close();
  }
}

/** A PC in several networks would search in any one of them. */
async function boundSocket(udp: () => Socket, address: string): Promise<Socket | undefined> {
  const socket = udp();
  try {
    await once(socket.bind(0, address), 'listening');
    socket.setMulticastInterface(address);
    return socket;
  } catch {
    socket.close();
    return undefined;
  }
}

export function findWanService(description: string, location: string): WanService | undefined {
  const base = textOf(description, 'URLBase') || location;
  for (const part of description.split(/<service>/i).slice(1)) {
    const type = textOf(part, 'serviceType') ?? '';
    const control = textOf(part, 'controlURL');
    if (!control || !/^urn:schemas-upnp-org:service:WAN(IP|PPP)Connection:\d$/.test(type)) continue;
    const url = attempt(() => new URL(control, base).href);
    return url ? { type, control: url } : undefined;
  }
  return undefined;
}

function textOf(xml: string, tag: string): string | undefined {
  return new RegExp(`<${tag}>([^<]*)<`, 'i').exec(xml)?.[1]?.trim();
}

function soapCall(
  tools: Attempt,
  { type, control }: WanService,
  action: string,
  values: Record<string, string | number>,
): Promise<WebAnswer | undefined> {
  const fields = Object.entries(values).map(([name, value]) => `<${name}>${value}</${name}>`);
  const soap = 'http://schemas.xmlsoap.org/soap';
  const body = [
    '<?xml version="1.0"?>',
    `<s:Envelope xmlns:s="${soap}/envelope/" s:encodingStyle="${soap}/encoding/">`,
    `<s:Body><u:${action} xmlns:u="${type}">${fields.join('')}</u:${action}></s:Body></s:Envelope>`,
  ].join('');
  const headers = { 'content-type': 'text/xml; charset="utf-8"', soapaction: `"${type}#${action}"` };
  return askWeb(tools, control, { method: 'POST', headers, body });
}

/** Whatever answers may be no router at all: it leads nowhere else, and says no more than fits. */
async function askWeb({ fetch }: Attempt, url: string, request: RequestInit = {}): Promise<WebAnswer | undefined> {
  try {
    const response = await fetch(url, { ...request, redirect: 'error', signal: AbortSignal.timeout(answerMs) });
    const body = await bodyWithin(response, maxAnswerBytes);
    return body && { ok: response.ok, text: body.toString() };
  } catch {
    return undefined;
  }
}

function httpHostOf(address: string): string {
  const url = attempt(() => new URL(address));
  return url && /^https?:$/.test(url.protocol) ? url.hostname : '';
}
