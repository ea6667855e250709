import type { RTCDataChannel, RTCPeerConnection } from 'werift';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { isUsableCandidate, mayReach } from './candidates.ts';
import { askOnlyTheseStunServers, guard } from './stack-guards.ts';

export type Kind = 'offer' | 'answer';
/** `shaken` may pass. */
export type Health = 'well' | 'shaken' | 'lost';

const label = 'tamsel';
const maxDescriptionBytes = 12 * 1024;
const maxCandidates = 32;

/** WebRTC, held to what a link needs: one data channel, over addresses that the other PC may name. */
export class PeerConnection {
  private constructor(
    private readonly peer: RTCPeerConnection,
    private readonly tame: () => void,
  ) {}

  static async create(stun: readonly string[]): Promise<PeerConnection> {
    // Loaded at the first attempt: it is large, and most PCs never need it.
    const { RTCPeerConnection, serverReflexiveCandidate } = await import('werift');
    const peer = new RTCPeerConnection({
      iceServers: [],
      iceUseTcp: false,
      iceFilterCandidatePair: ({ remoteAddr: [host, port] }) => mayReach(host, port),
      iceFilterStunResponse: (_, [host, port]) => mayReach(host, port),
    });
    return new PeerConnection(peer, () => askOnlyTheseStunServers(peer, stun, serverReflexiveCandidate));
  }

  createChannel(): RTCDataChannel {
    return this.peer.createDataChannel(label, { ordered: true });
  }

  /** The one that the other side made. */
  onChannel(listener: (channel: RTCDataChannel) => void): void {
    this.peer.onDataChannel.once(listener);
  }

  onHealth(listener: (health: Health) => void): void {
    this.peer.connectionStateChange.subscribe((state) => {
      if (state === 'failed' || state === 'closed') listener('lost');
      else if (state === 'disconnected') listener('shaken');
      else if (state === 'connected') listener('well');
    });
    this.peer.iceConnectionStateChange.subscribe((state) => {
      if (state === 'connected' || state === 'completed') listener('well');
    });
  }

  /** This side's description. `failed` hears of what the other side sends and nobody understands. */
  async describe(type: Kind, failed: (error: unknown) => void): Promise<string> {
    const { peer } = this;
    this.tame();
    await peer.setLocalDescription(type === 'offer' ? await peer.createOffer() : await peer.createAnswer());
    guard(peer, failed);
    return checkDescription(peer.localDescription?.sdp);
  }

  async take(type: Kind, description: unknown): Promise<void> {
    const lines = checkDescription(description).split(/\r?\n/);
    // Each further medium would open sockets of its own.
    const media = lines.filter((line) => line.startsWith('m='));
    if (media.length !== 1 || !media[0]?.startsWith('m=application ')) throw new Error('not one data channel');
    const rest = lines.filter((line) => !/^a=(candidate:|end-of-candidates)/.test(line));
    await this.peer.setRemoteDescription({ type, sdp: rest.join('\r\n') });
    const usable = lines.filter((line) => line.startsWith('a=candidate:') && isUsableCandidate(line));
    const add = (line: string) =>
      this.peer.addIceCandidate({ candidate: line.slice('a='.length), sdpMLineIndex: 0 }).catch(() => {});
    // A name may take long to be found, and the checks of the others begin meanwhile.
    void Promise.all(usable.slice(0, maxCandidates).map(add))
      .then(() => this.peer.addIceCandidate(null))
      .catch(() => {});
  }

  /** "host" on both sides where no router lies between them. */
  route(): { local?: string; remote?: string } {
    const pair = this.peer.iceTransports[0]?.getSelectedCandidatePair();
    const typeIn = (candidate = '') => / typ (\w+)/.exec(candidate)?.[1];
    return { local: typeIn(pair?.local.candidate), remote: typeIn(pair?.remote.candidate) };
  }

  async end(): Promise<void> {
    // Without this word the other side would take half a minute to notice.
    await waitAtMost(secondMs, this.peer.sctpTransport?.stop() ?? Promise.resolve()).catch(() => {});
    // A socket that closes in the same round drops what it was given.
    await nextRound();
    await this.peer.close().catch(() => {});
  }
}

function checkDescription(text: unknown): string {
  if (typeof text !== 'string' || !text || Buffer.byteLength(text) > maxDescriptionBytes)
    throw new Error('description missing or too long');
  return text;
}
