import type { MediaStreamTrack, RTCPeerConnection, RtpPacket } from 'werift';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { askOnlyTheseStunServers, guard } from '../../devices/direct/stack-guards.ts';
import { MulawDown, MulawUp } from './mulaw.ts';

const gatherMs = 1.5 * secondMs;
const connectMs = 10 * secondMs;
const pcmu = 0;
/** A server whose certificate lies on this curve turns away whoever does not name it. */
const secp384r1 = 24;

interface Heard {
  /** 16-bit PCM at 24 kHz. */
  sound(pcm: Uint8Array): void;
  closed(reason: string): void;
}

/** Sound between this runtime and a live voice's provider over WebRTC, as telephones have it. */
export class WebRtcLeg {
  readonly #down = new MulawDown();
  readonly #up = new MulawUp();
  #peer?: RTCPeerConnection;
  #out?: MediaStreamTrack;
  #packet?: (payload: Buffer) => RtpPacket;
  #isConnected = false;
  #isCut = false;
  #isClosed = false;

  constructor(private readonly heard: Heard) {}

  /** What the provider answers. */
  async offer(): Promise<string> {
    // Loaded at the first call: it is large, and most PCs never need it.
    const werift = await import('werift');
    const curves: number[] = werift.NamedCurveAlgorithmList;
    if (!curves.includes(secp384r1)) curves.push(secp384r1);
    const codec = new werift.RTCRtpCodecParameters({
      mimeType: 'audio/PCMU',
      clockRate: 8000,
      channels: 1,
      payloadType: pcmu,
    });
    const peer = new werift.RTCPeerConnection({
      codecs: { audio: [codec], video: [] },
      iceServers: [],
      iceUseTcp: false,
      bundlePolicy: 'max-bundle',
    });
    this.#peer = peer;
    this.#out = new werift.MediaStreamTrack({ kind: 'audio' });
    this.#packet = packets(werift);
    peer.addTransceiver(this.#out, { direction: 'sendrecv' });
    peer.onTrack.subscribe((track) =>
      track.onReceiveRtp.subscribe(({ header, payload }) => {
        if (header.payloadType === pcmu && !this.#isCut && !this.#isClosed) this.heard.sound(this.#up.push(payload));
      }),
    );
    peer.createDataChannel('oai-events', { ordered: true });
    peer.connectionStateChange.subscribe((state) => {
      if (state === 'failed' || state === 'closed') this.#lost(`media ${state}`);
    });
    askOnlyTheseStunServers(peer, [], werift.serverReflexiveCandidate);
    await waitAtMost(gatherMs, peer.setLocalDescription(await peer.createOffer()));
    guard(peer, () => {});
    const { sdp } = peer.localDescription ?? {};
    if (!sdp) throw new Error('The audio leg made no offer.');
    return sdp;
  }

  /** Waits until sound can flow: the first words would be lost. */
  async answer(sdp: string): Promise<void> {
    const peer = this.#peer;
    if (!peer || this.#isClosed) return;
    const isOver = () => ['connected', 'failed', 'closed'].includes(peer.connectionState);
    const connected = new Promise<void>((resolve) => {
      peer.connectionStateChange.subscribe(() => isOver() && resolve());
    });
    await peer.setRemoteDescription({ type: 'answer', sdp });
    if (!isOver()) await waitAtMost(connectMs, connected);
    if (peer.connectionState !== 'connected') throw new Error('The voice could not be reached over the network.');
    this.#isConnected = true;
  }

  /** 20 ms of PCM. */
  send(pcm: Uint8Array): void {
    if (!this.#isConnected || this.#isClosed || !this.#packet) return;
    try {
      this.#out?.writeRtp(this.#packet(Buffer.from(this.#down.push(pcm))));
    } catch {
      // The next packet comes in 20 ms.
    }
  }

  setOutputCut(on: boolean): void {
    this.#isCut = on;
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    void this.#peer?.close().catch(() => {});
  }

  #lost(reason: string): void {
    if (this.#isClosed) return;
    this.close();
    this.heard.closed(reason);
  }
}

function packets({ RtpHeader, RtpPacket }: typeof import('werift')): (payload: Buffer) => RtpPacket {
  let sequenceNumber = Math.floor(Math.random() * 65_535);
  let timestamp = Math.floor(Math.random() * 2 ** 31);
  return (payload) => {
    sequenceNumber = (sequenceNumber + 1) % 2 ** 16;
    timestamp = (timestamp + payload.length) % 2 ** 32;
    return new RtpPacket(new RtpHeader({ payloadType: pcmu, sequenceNumber, timestamp }), payload);
  };
}
