import { execFile } from 'node:child_process';
import type { NetworkInterfaceInfo } from 'node:os';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { readFile } from '../../../machine/files/open-file.ts';

export type Interfaces = NodeJS.Dict<NetworkInterfaceInfo[]>;

interface Gateway {
  address: string;
  metric: number;
}

const routeCommandMs = 2000;
const isGatewayFlag = 2;

/** The routers through which this PC reaches everything else, best first. Empty when the system does not say. */
export async function defaultGateways(platform = process.platform): Promise<string[]> {
  const table = await routeTable(platform).catch(() => '');
  return parseDefaultGateways(platform, table);
}

function routeTable(platform: NodeJS.Platform): Promise<string> {
  if (platform === 'linux' || platform === 'android') return readFile('/proc/net/route', 'latin1');
  if (platform !== 'win32') return run('/sbin/route', ['-n', 'get', 'default']);
  const route = win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'route.exe');
  return run(route, ['print', '-4', '0.0.0.0']);
}

async function run(command: string, args: string[]): Promise<string> {
  const options = { timeout: routeCommandMs, windowsHide: true, encoding: 'latin1' } as const;
  return (await promisify(execFile)(command, args, options)).stdout;
}

export function parseDefaultGateways(platform: NodeJS.Platform, table: string): string[] {
  const gateways = gatewaysIn(platform, table).filter(({ address }) => isGatewayCandidate(address));
  return [...new Set(gateways.sort((a, b) => a.metric - b.metric).map(({ address }) => address))];
}

function gatewaysIn(platform: NodeJS.Platform, table: string): Gateway[] {
  if (platform === 'linux' || platform === 'android') return table.split('\n').slice(1).flatMap(linuxGateway);
  if (platform === 'win32')
    return [...table.matchAll(/^\s*0\.0\.0\.0\s+0\.0\.0\.0\s+(\S+)\s+\S+\s+(\d+)\s*$/gm)].map(
      ([, address = '', metric]) => ({ address, metric: Number(metric) }),
    );
  const address = /^\s*gateway:\s*(\S+)/m.exec(table)?.[1];
  return address ? [{ address, metric: 0 }] : [];
}

function linuxGateway(line: string): Gateway | [] {
  const [, target, gateway = '', flags = '', , , metric, mask = '00000000'] = line.trim().split(/\s+/);
  const isDefault = target === '00000000' && mask === '00000000' && Number.parseInt(flags, 16) & isGatewayFlag;
  if (!isDefault || !/^[\da-f]{8}$/i.test(gateway)) return [];
  // The lowest byte comes first.
  return { address: [...Buffer.from(gateway, 'hex')].reverse().join('.'), metric: Number(metric) || 0 };
}

function isGatewayCandidate(address: string): boolean {
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(address)) return false;
  const [first = 0, second = 0] = address.split('.').map(Number);
  const isTailnet = first === 100 && second >= 64 && second <= 127;
  return first > 0 && first < 224 && first !== 127 && !(first === 169 && second === 254) && !isTailnet;
}

/** The first address of each network this PC is in: there most routers are. */
export function guessedGateways(interfaces: Interfaces): string[] {
  const guesses = outerIpv4(interfaces)
    .filter(({ address }) => !/^(169\.254|100)\./.test(address))
    .map(({ address, netmask }) => toAddress((toNumber(address) & toNumber(netmask)) + 1));
  return [...new Set(guesses)];
}

/** This PC's address in the network of another one. */
export function addressFacing(other: string, interfaces: Interfaces): string | undefined {
  const own = outerIpv4(interfaces);
  const inSubnet = own.find(({ address, netmask }) => {
    const mask = toNumber(netmask);
    const isSubnet = mask !== 0 && mask !== -1;
    return isSubnet && (toNumber(address) & mask) === (toNumber(other) & mask);
  });
  const nearby = withoutEnd(other, /\d/);
  return (inSubnet ?? own.find(({ address }) => address.startsWith(nearby)))?.address;
}

export function localAddressFor(other: string, interfaces: Interfaces): string | undefined {
  return addressFacing(other, interfaces) ?? outerIpv4(interfaces)[0]?.address;
}

function outerIpv4(interfaces: Interfaces): NetworkInterfaceInfo[] {
  const entries = Object.values(interfaces).flatMap((entry) => entry ?? []);
  return entries.filter(({ family, internal }) => family === 'IPv4' && !internal);
}

/** As 32 bits with a sign, the form in which JavaScript masks numbers. */
function toNumber(address: string): number {
  return address.split('.').reduce((number, group) => (number << 8) | Number(group), 0);
}

function toAddress(number: number): string {
  return [24, 16, 8, 0].map((shift) => (number >>> shift) & 255).join('.');
}
