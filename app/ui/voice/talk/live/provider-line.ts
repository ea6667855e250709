import { waitAtMost } from '../../../../../common/time/wait-at-most.ts';
import { playOnCallSpeaker } from '../../devices/call-speaker.ts';
import { streamLevel } from './call-levels.ts';
import { soundForOthers } from './voice-sound.ts';

const gatherMs = 1000;
/** A network that lets nothing through fails only after a long time, in which nobody would hear anything. */
const connectMs = 12_000;
const noConnection = 'No sound came through to the voice service.';

/** Sends an offer to the provider, and gives its answer. */
export type Exchange = (sdp: string) => Promise<{ sdp: string }>;

/** One connection with a provider's voice: it sends a track, and plays what comes back. */
export class ProviderLine {
  readonly #peer = new RTCPeerConnection({ bundlePolicy: 'max-bundle' });
  readonly #sound = new Audio();
  readonly #leaveSpeaker = playOnCallSpeaker(this.#sound);
  readonly #sender: RTCRtpSender;
  readonly #connected: Promise<void>;
  /** What is heard of it here, for the others in the call. */
  readonly #heard: GainNode;
  #level = () => 0;

  constructor(
    track: MediaStreamTrack,
    /** For the levels of what it plays. */
    context: AudioContext,
    /** After it was connected. */
    lost: () => void,
  ) {
    this.#sound.autoplay = true;
    this.#heard = new GainNode(context);
    this.#heard.connect(soundForOthers(context));
    this.#sender = this.#peer.addTrack(track, new MediaStream([track]));
    // Providers expect it in an offer. What they tell there reaches the runtime on its own line.
    this.#peer.createDataChannel('oai-events');
    this.#peer.ontrack = ({ streams: [stream] }) => {
      if (!stream) return;
      this.#sound.srcObject = stream;
      this.#level = streamLevel(context, stream);
      context.createMediaStreamSource(stream).connect(this.#heard);
    };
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

  get level(): number {
    return this.#sound.muted ? 0 : this.#level();
  }

  set muted(muted: boolean) {
    this.#sound.muted = muted;
    this.#heard.gain.value = muted ? 0 : 1;
  }

  async send(track: MediaStreamTrack): Promise<void> {
    await this.#sender.replaceTrack(track);
  }

  close(): void {
    this.#peer.ontrack = this.#peer.onconnectionstatechange = null;
    this.#peer.close();
    this.#leaveSpeaker();
    this.#sound.pause();
    this.#sound.srcObject = null;
    this.#heard.disconnect();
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
