import { networkInterfaces } from 'node:os';
import { attempt } from '../../../common/attempt.ts';
import { isLoopback, isOnTailnet, normalizeAddress } from '../../net/incoming/addresses.ts';

type Interfaces = ReturnType<typeof networkInterfaces>;

const maxAdvertised = 8;
const maxIpv6 = 2;

/** This PC's IPv4 addresses. */
export function ipv4Addresses(interfaces: Interfaces = networkInterfaces()): { lan: string[]; tailnet: string[] } {
  const addresses = Object.values(interfaces)
    .flatMap((entries) => entries ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address);
  const isTailnet = (address: string) => isOnTailnet(address, interfaces);
  return { lan: addresses.filter((address) => !isTailnet(address)), tailnet: addresses.filter(isTailnet) };
}

/** Reachable from everywhere, as far as routers let in what nobody asked for. */
export function globalIpv6Addresses(interfaces: Interfaces = networkInterfaces()): string[] {
  const addresses = Object.values(interfaces)
    .flatMap((entries) => entries ?? [])
    .filter((entry) => entry.family === 'IPv6' && !entry.internal && !entry.scopeid)
    .map(({ address }) => normalizeAddress(address))
    .filter((address) => /^[23][\da-f]{3}:/.test(address) && !/^2001:(0:|:)/.test(address));
  return [...new Set(addresses)];
}

/** Where other PCs may dial this one. */
export function advertisedPeerUrls(port: number, mode: 'lan' | 'tailscale', interfaces?: Interfaces): string[] {
  const { lan, tailnet } = ipv4Addresses(interfaces);
  const isLinkLocal = (address: string) => address.startsWith('169.254.');
  const others = [
    ...lan.filter((address) => !isLinkLocal(address)),
    ...globalIpv6Addresses(interfaces)
      .slice(0, maxIpv6)
      .map((address) => `[${address}]`),
    ...lan.filter(isLinkLocal),
  ];
  const hosts = [...new Set(mode === 'tailscale' ? tailnet : [...tailnet, ...others])];
  return hosts.slice(0, maxAdvertised).map((host) => `http://${host}:${port}`);
}

/** Changes whenever the PC gets or loses an address that others could use. */
export function addressPrint(interfaces: Interfaces = networkInterfaces()): string {
  const addresses = Object.values(interfaces)
    .flatMap((entries) => entries ?? [])
    .filter(({ internal }) => !internal)
    .map(({ address }) => normalizeAddress(address))
    .filter((address) => !/^(fe80:|169\.254\.)/.test(address));
  return [...new Set(addresses)].sort().join();
}

/** Nothing when that cannot be told. */
export function localAddressGone(local: string | undefined): boolean | undefined {
  if (!local) return undefined;
  // Of these the system lists only the first.
  if (isLoopback(local)) return false;
  const interfaces = attempt(networkInterfaces);
  const own = interfaces && Object.values(interfaces).flatMap((entries) => entries ?? []);
  return own && !own.some(({ address }) => normalizeAddress(address) === normalizeAddress(local));
}
