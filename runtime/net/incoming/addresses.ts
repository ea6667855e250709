import { networkInterfaces } from 'node:os';

/** The form in which addresses are compared: IPv4 without its IPv6 wrapping, IPv6 without its zone. */
export function normalizeAddress(address: string | undefined): string {
  return (address ?? '')
    .trim()
    .toLowerCase()
    .replace(/^::ffff:(?=.*\.)/, '')
    .replace(/%.*$/s, '');
}

/** What to count a caller under: who has one IPv6 address has 2^64 of them. */
export function networkOf(address: string): string {
  const plain = normalizeAddress(address);
  if (!plain.includes(':')) return plain;
  const [head = [], tail] = plain.split('::').map((part) => part.split(':').filter(Boolean));
  const zeros = tail ? Array<string>(Math.max(0, 8 - head.length - tail.length)).fill('0') : [];
  const groups = [...head, ...zeros, ...(tail ?? [])].slice(0, 4);
  return groups.map((group) => group.replace(/^0+(?=.)/, '')).join(':');
}

/** What somebody with very many addresses has them from. */
export function blockOf(address: string): string {
  const network = networkOf(address);
  return network.includes(':') ? network.split(':', 3).join(':') : network.split('.', 2).join('.');
}

export function isLoopback(address: string): boolean {
  return /^(::1|127(\.\d{1,3}){3})$/.test(normalizeAddress(address));
}

function isTailnetAddress(address: string): boolean {
  const plain = normalizeAddress(address);
  const secondByte = Number(/^100\.(\d{1,3})\.\d{1,3}\.\d{1,3}$/.exec(plain)?.[1]);
  return (secondByte >= 64 && secondByte <= 127) || isTailnetIpv6(plain);
}

function isTailnetIpv6(address: string): boolean {
  return address.startsWith('fd7a:115c:a1e0:');
}

/**
 * Home routers and providers hand out the tailnet's addresses too, so its own interface has to have this one. macOS
 * gives every VPN a name of that kind: there the tailnet's address of the newer form lies beside it.
 */
export function isOnTailnet(local: string, interfaces = networkInterfaces()): boolean {
  return Object.entries(interfaces).some(([name, entries = []]) => {
    const own = entries.map(({ address }) => normalizeAddress(address));
    const isTailnets = /^tailscale\d*$/i.test(name) || (/^utun\d+$/.test(name) && own.some(isTailnetIpv6));
    return isTailnets && own.includes(normalizeAddress(local));
  });
}

/** Nobody can listen in: the connection stays on this computer or inside the tailnet. */
export function isSecureRemote(remote: string, local: string): boolean {
  return isLoopback(remote) || ([remote, local].every(isTailnetAddress) && isOnTailnet(local));
}

/** Test runs listen on this computer only, whatever their settings say. */
export function bindAddressFor(bind: string, env = process.env): string {
  const loopbackOnlyTest = Boolean(env.OSTREL_TEST_DATA) && env.OSTREL_TEST_LAN !== '1';
  return loopbackOnlyTest || bind === 'localhost' ? '127.0.0.1' : '0.0.0.0';
}
