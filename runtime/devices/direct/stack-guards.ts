// What the WebRTC library lets a datagram do to this PC, and what it asks of the world by itself. All of this reaches into
// its inside, so its version is pinned, and a connection whose inside looks different is not used. Before the version changes, see
// the hostile tests fail without these guards.
import type { RTCPeerConnection, serverReflexiveCandidate } from 'werift';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';

const stunMs = 2 * secondMs;
const defaultStunPort = 3478;
const succeeded = 3;
/** STUN messages begin below it, all else above. */
const firstOtherByte = 4;
/** One channel is all that a path has. */
const maxStreams = 4;
/** Far more than are ever on the way. A message that never ends would fill the memory. */
const maxLooseParts = 2048;

type Address = [host: string, port: number];
type Failed = (error: unknown) => void;
type AskStun = typeof serverReflexiveCandidate;

interface IceSocket {
  localCandidate?: { host: string };
  transport: { onData(data: Buffer, from: Address): void };
}

interface IceConnection {
  stunServer?: Address;
  lookup?: unknown;
  protocols: IceSocket[];
  checkList: { remoteAddr: Address; state: number; requestsReceived: number }[];
  getCandidatePromises(addresses: string[]): Promise<unknown>[];
  appendLocalCandidate(candidate: unknown): void;
}

interface Association {
  inboundStreams: Record<string, { reassembly: unknown[] }>;
  handleData(data: Buffer): Promise<void>;
}

/** Another version of the library, most likely. */
export class UnguardedStack extends Error {
  constructor() {
    super('WebRTC stack stays unguarded');
  }
}

/** Before a description is set. By itself the library asks a public server where none is named, and the first of several. */
export function askOnlyTheseStunServers(peer: RTCPeerConnection, stun: readonly string[], askStun: AskStun): void {
  for (const connection of iceConnections(peer)) {
    connection.stunServer = undefined;
    const gather = connection.getCandidatePromises.bind(connection);
    const outside = async (host: unknown) => {
      const socket = connection.protocols.find(({ localCandidate }) => localCandidate === host);
      if (!socket?.localCandidate || socket.localCandidate.host.includes(':')) return;
      const answers = stun.map(async (server) => {
        const candidate = await askStun(socket as never, stunAddress(server));
        return candidate ?? Promise.reject(new Error('no answer'));
      });
      let isLate = false;
      const add = Promise.any(answers).then((candidate) => {
        if (!isLate) connection.appendLocalCandidate(candidate);
      });
      await waitAtMost(stunMs, add).catch(() => {});
      isLate = true;
    };
    connection.getCandidatePromises = (addresses) => {
      const hosts = gather(addresses);
      return [...hosts, ...hosts.map(async (host) => outside(await host))];
    };
  }
}

/** Once a description is set, and before it goes out. */
export function guard(peer: RTCPeerConnection, failed: Failed): void {
  const transport = peer.sctpTransport;
  const connections = iceConnections(peer);
  if (!transport || connections.length === 0) throw new UnguardedStack();
  for (const connection of connections) {
    dropStrangers(connection);
    surviveLookup(connection);
  }
  let association = containFailures(transport.sctp, failed);
  Object.defineProperty(transport, 'sctp', {
    get: () => association,
    set(next: typeof association) {
      association = containFailures(next, failed);
    },
  });
}

function iceConnections(peer: RTCPeerConnection): IceConnection[] {
  return peer.iceTransports.map(({ connection }) => connection as unknown as IceConnection);
}

/** One forged goodbye would silence the channel for good. */
function dropStrangers(connection: IceConnection): void {
  const isKnown = ([host, port]: Address) =>
    connection.checkList.some(
      ({ remoteAddr, state, requestsReceived }) =>
        remoteAddr[0] === host && remoteAddr[1] === port && (state === succeeded || requestsReceived > 0),
    );
  if (connection.protocols.length === 0) throw new UnguardedStack();
  for (const { transport } of connection.protocols) {
    const take = transport.onData;
    transport.onData = (data, from) => {
      if ((data[0] ?? firstOtherByte) < firstOtherByte || isKnown(from)) take(data, from);
    };
  }
}

/** The search for a `.local` name needs a port that may be taken, and nobody hears its error. */
function surviveLookup(connection: IceConnection): void {
  let lookup = connection.lookup;
  Object.defineProperty(connection, 'lookup', {
    get: () => lookup,
    set(next?: { mdnsInstance?: NodeJS.EventEmitter }) {
      next?.mdnsInstance?.on('error', () => {});
      lookup = next;
    },
  });
}

/** A packet that makes no sense would end the runtime: nobody hears the rejection. */
function containFailures<Sctp extends object>(sctp: Sctp, failed: Failed): Sctp {
  const association = sctp as unknown as Association;
  const handle = association.handleData;
  if (typeof handle !== 'function') throw new UnguardedStack();
  association.handleData = async (data) => {
    try {
      await handle.call(association, data);
      const streams = Object.values(association.inboundStreams);
      if (streams.length > maxStreams || streams.some(({ reassembly }) => reassembly.length > maxLooseParts))
        throw new Error('too much that makes no message');
    } catch (error) {
      failed(error);
    }
  };
  return sctp;
}

function stunAddress(server: string): Address {
  const [, host = '', port] = /^stun:(\[.+\]|[^:]+)(?::(\d+))?$/.exec(server) ?? [];
  return [host.replace(/^\[|\]$/g, ''), Number(port ?? defaultStunPort)];
}
