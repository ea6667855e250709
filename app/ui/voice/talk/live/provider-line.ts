import { waitAtMost } from '../../../../../common/time/wait-at-most.ts';
import type { VoiceOutlet, VoiceStream } from '../../speech-out/voice-outlet.ts';

const gatherMs = 1000;
/** A network that lets nothing through fails only after a long time, in which nobody would hear anything. */
const connectMs = 12_000;
const noConnection = 'No sound came through to the voice service.';

/** Sends an offer to the provider, and gives its answer. */
export type Exchange = (sdp: string) => Promise<{ sdp: string }>;

/** One connection with a provider's voice: it sends a track, and plays what comes back. */
export class ProviderLine {
  readonly #peer = new RTCPeerConnection({ bundlePolicy: 'max-bundle' });
  readonly voice: VoiceStream;
  readonly #sender: RTCRtpSender;
  readonly #connected: Promise<void>;

  constructor(
    track: MediaStreamTrack,
    outlet: VoiceOutlet,
    /** After it was connected. */
    lost: () => void,
  ) {
    this.voice = outlet.stream();
    this.#sender = this.#peer.addTrack(track, new MediaStream([track]));
    // Providers expect it in an offer. What they tell there reaches the runtime on its own line.
    this.#peer.createDataChannel('oai-events');
    this.#peer.ontrack = ({ streams: [stream] }) => stream && this.voice.play(stream);
    this.#connected = new Promise((resolve, reject) => {
      let isConnected = false;
      this.#peer.onconnectionstatechange = () => {
        const { connectionState: state } = this.#peer;
        if (state === 'connected') {
          isConnected = true;
          resolve();
        } else if (state === 'failed') {
          if (isConnected) lost();
          else reject(new Error(noConnection));
        }
      };
    });
    this.#connected.catch(() => {});
  }

  async connect(exchange: Exchange): Promise<void> {
    const peer = this.#peer;
    await peer.setLocalDescription();
    await waitAtMost(gatherMs, gathered(peer));
    const { sdp } = await exchange(peer.localDescription?.sdp ?? '');
    await peer.setRemoteDescription({ type: 'answer', sdp });
    if (!(await waitAtMost(connectMs, this.#connected))) throw new Error(noConnection);
  }

  async send(track: MediaStreamTrack): Promise<void> {
    await this.#sender.replaceTrack(track);
  }

  close(): void {
    this.#peer.ontrack = this.#peer.onconnectionstatechange = null;
    this.#peer.close();
    this.voice.close();
  }
}

/** All ways to this window are known. */
export function gathered(peer: RTCPeerConnection): Promise<void> {
  return new Promise((resolve) => {
    const look = () => peer.iceGatheringState === 'complete' && resolve();
    peer.addEventListener('icegatheringstatechange', look);
    look();
  });
}
