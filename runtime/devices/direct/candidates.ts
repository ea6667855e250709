// Which addresses of another PC this one tries. The other PC names them, so none may lead to this machine or to all of
// a network.
import { BlockList, isIP } from 'node:net';

const lowestPort = 1024;
const maxPort = 65_535;
const maxLineChars = 512;
const types = ['host', 'srflx', 'prflx', 'relay'];
const refused = new BlockList();
for (const network of ['0.0.0.0/8', '127.0.0.0/8', '169.254.0.0/16', '224.0.0.0/4', '240.0.0.0/4'])
  refuse(network, 'ipv4');
for (const network of ['::/96', '64:ff9b::/96', 'fe80::/10', 'ff00::/8']) refuse(network, 'ipv6');

export function mayReach(host: string, port: number): boolean {
  const family = isIP(host);
  return family !== 0 && isOpenPort(port) && !refused.check(host, family === 4 ? 'ipv4' : 'ipv6');
}

/** A `candidate:` line of another PC's description. */
export function isUsableCandidate(line: string): boolean {
  const fields = line.replace(/^a=/, '').trim().split(/\s+/);
  const [foundation = '', , transport = '', , host = '', port = '', typ, type = ''] = fields;
  if (line.length > maxLineChars || !/^candidate:./.test(foundation) || !/^\d+$/.test(port)) return false;
  if (transport.toLowerCase() !== 'udp' || typ !== 'typ' || !types.includes(type)) return false;
  return /^[a-z\d-]{1,64}\.local$/i.test(host) ? isOpenPort(Number(port)) : mayReach(host, Number(port));
}

function isOpenPort(port: number): boolean {
  return Number.isInteger(port) && port >= lowestPort && port <= maxPort;
}

function refuse(network: string, family: 'ipv4' | 'ipv6'): void {
  const [address = '', prefix] = network.split('/');
  refused.addSubnet(address, Number(prefix), family);
}
