// NAT-PMP, RFC 6886: how small routers are asked for a port.
import type { Socket } from 'node:dgram';
import { isPublicAddress } from '../../net/outgoing/public-fetch.ts';
import type { Attempt, Mapping } from './port-mapper.ts';
import { udpExchange } from './udp-exchange.ts';

const serverPort = 5351;
const isAnswer = 128;
const opcodes = { address: 0, tcp: 2 };

interface Granted {
  port: number;
  /** In seconds. */
  lease: number;
}

export async function mapByNatPmp(
  { udp, note, lease }: Attempt,
  port: number,
  gateways: string[],
): Promise<Mapping | undefined> {
  if (gateways.length === 0) note('nat-pmp', 'no gateway');
  for (const [index, gateway] of gateways.entries()) {
    const say = (result: string) => note('nat-pmp', result, { gateway: index + 1 });
    const address = await withSocket(udp, (socket) => ask(socket, gateway, addressRequest(), readAddress));
    if (!address) {
      say('no answer');
      continue;
    }
    if (!isPublicAddress(address)) {
      say('router behind another NAT');
      return undefined;
    }
    const request = (seconds: number, outside: number) =>
      withSocket(udp, (socket) => ask(socket, gateway, mappingRequest(port, outside, seconds), readMapping));
    const granted = await request(lease, port);
    if (!granted?.port) {
      say('mapping refused');
      continue;
    }
    say('mapped');
    return {
      url: `http://${address}:${granted.port}`,
      via: 'nat-pmp',
      lease: granted.lease || lease,
      remove: async () => void (await request(0, granted.port)),
    };
  }
  return undefined;
}

async function withSocket<Answer>(udp: () => Socket, work: (socket: Socket) => Promise<Answer>): Promise<Answer> {
  const socket = udp();
  try {
    return await work(socket);
  } finally {
    socket.close();
  }
}

/** Only the router itself may answer: anybody in the network can send a datagram here. */
function ask<Answer>(
  socket: Socket,
  gateway: string,
  message: Uint8Array,
  read: (answer: Buffer) => Answer | undefined,
): Promise<Answer | undefined> {
  const accept = (answer: Buffer, from: string) => (from === gateway ? read(answer) : undefined);
  return udpExchange(socket, { to: { host: gateway, port: serverPort }, message, accept });
}

function addressRequest(): Buffer {
  return Buffer.from([0, opcodes.address]);
}

function mappingRequest(port: number, outside: number, seconds: number): Buffer {
  const request = Buffer.alloc(12);
  request.writeUInt8(opcodes.tcp, 1);
  request.writeUInt16BE(port, 4);
  request.writeUInt16BE(outside, 6);
  request.writeUInt32BE(seconds, 8);
  return request;
}

function readAddress(answer: Buffer): string | undefined {
  return isSuccess(answer, opcodes.address, 12) ? answer.subarray(8, 12).join('.') : undefined;
}

function readMapping(answer: Buffer): Granted | undefined {
  if (!isSuccess(answer, opcodes.tcp, 16)) return undefined;
  return { port: answer.readUInt16BE(10), lease: answer.readUInt32BE(12) };
}

function isSuccess(answer: Buffer, opcode: number, bytes: number): boolean {
  return answer.length >= bytes && answer[0] === 0 && answer[1] === isAnswer + opcode && answer.readUInt16BE(2) === 0;
}
