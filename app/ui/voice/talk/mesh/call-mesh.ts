import { backoffDelay, backoffTable } from '../../../../../common/backoff.ts';
import type { CallSignal } from '../../../../../common/calls/call-signal.ts';
import { minuteMs, secondMs } from '../../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../../common/time/wait-at-most.ts';
import { playOnCallSpeaker } from '../../devices/call-speaker.ts';
import { gathered } from '../live/provider-line.ts';

const gatherMs = 1500;
/** An answer may get lost. */
const connectMs = 10 * secondMs;
const maxBitrate = 40_000;
/** Until then, its person may still be heard without anybody's doing. */
const missedMs = 30 * secondMs;
/** Nobody speaks for longer without a pause: the end of it got lost. */
const longestSpeechMs = minuteMs;

interface Link {
  peer: RTCPeerConnection;
  sound: HTMLAudioElement;
  leaveSpeaker(): void;
  sender?: RTCRtpSender;
  /** This side made the offer. */
  offers: boolean;
  /** How often in a row there was no connection. */
  failures: number;
  isRestarting?: boolean;
}

interface MeshNeeds {
  iceServers: RTCIceServer[];
  /** Without one, this window only listens. */
  microphone(): Promise<MediaStreamTrack | undefined>;
  send(to: string, signal: CallSignal): Promise<unknown>;
  /** Somebody at another window begins to speak, or nobody there does any more. */
  othersSpeak(on: boolean): void;
  /** A window is heard from now on, or no longer. */
  hears(id: string, on: boolean): void;
  /** One in the call has not been heard for long, or is no longer waited for. */
  misses(id: string, on: boolean): void;
}

/** Carries the sound between this window and those of the other people in a call. */
export class CallMesh {
  #me = '';
  #peers: ReadonlySet<string> = new Set();
  readonly #links = new Map<string, Link>();
  /** Who speaks at other windows now, each with the timer that ends it. */
  readonly #speakers = new Map<string, ReturnType<typeof setTimeout>>();
  /** The windows that are not heard, each with the timer that says so. */
  readonly #unheard = new Map<string, ReturnType<typeof setTimeout>>();
  #closed = false;

  constructor(private readonly needs: MeshNeeds) {}

  /** Who is in the call now. */
  update(me: string, ids: readonly string[]): void {
    if (this.#closed) return;
    this.#me = me;
    const before = this.#peers;
    this.#peers = new Set(ids.filter((id) => id !== me));
    for (const id of this.#links.keys()) if (!this.#peers.has(id)) this.#leave(id);
    for (const id of this.#speakers.keys()) if (!this.#peers.has(id)) this.#speaks(id, false);
    for (const id of this.#unheard.keys()) if (!this.#peers.has(id)) this.#hears(id, false);
    for (const id of this.#peers) {
      if (before.has(id)) continue;
      this.#hears(id, false);
      if (this.#makesOffers(id)) void this.#offer(id);
      else this.#send(id, { op: 'hello' });
    }
  }

  receive(from: string, signal: CallSignal): void {
    if (this.#closed || !this.#peers.has(from)) return;
    if (signal.op === 'hello') {
      if (this.#makesOffers(from)) void this.#offer(from);
    } else if (signal.op === 'offer') void this.#answer(from, signal.sdp);
    else if (signal.op === 'answer') void this.#answered(from, signal.sdp);
    else if (signal.op === 'speaks') this.#speaks(from, signal.on);
    else {
      this.#speaks(from, false);
      this.#drop(from);
    }
  }

  /** The person at this window begins to speak, or stops. */
  tellSpeech(on: boolean): void {
    for (const id of this.#peers) this.#send(id, { op: 'speaks', on });
  }

  useTrack(track: MediaStreamTrack): void {
    for (const { sender } of this.#links.values()) void sender?.replaceTrack(track).catch(() => {});
  }

  close(): void {
    this.#closed = true;
    this.#peers = new Set();
    for (const id of [...this.#links.keys()]) this.#leave(id);
    for (const id of [...this.#speakers.keys()]) this.#speaks(id, false);
    for (const id of [...this.#unheard.keys()]) this.#hears(id, false);
  }

  #hears(id: string, on: boolean): void {
    this.needs.hears(id, on);
    const isMissing = !on && this.#peers.has(id);
    if (isMissing && this.#unheard.has(id)) return;
    clearTimeout(this.#unheard.get(id));
    this.#unheard.delete(id);
    if (isMissing)
      this.#unheard.set(
        id,
        setTimeout(() => this.needs.misses(id, true), missedMs),
      );
    else this.needs.misses(id, false);
  }

  #speaks(id: string, on: boolean): void {
    const before = this.#speakers.size;
    clearTimeout(this.#speakers.get(id));
    this.#speakers.delete(id);
    if (on)
      this.#speakers.set(
        id,
        setTimeout(() => this.#speaks(id, false), longestSpeechMs),
      );
    if (before > 0 !== this.#speakers.size > 0) this.needs.othersSpeak(on);
  }

  /** One side alone, so that their offers never cross. */
  #makesOffers(id: string): boolean {
    return this.#me < id;
  }

  async #offer(id: string, failures = 0): Promise<void> {
    const link = await this.#open(id, true, failures);
    await this.#exchange(id, link, 'offer').catch(() => {});
    setTimeout(() => link.peer.connectionState !== 'connected' && void this.#again(id, link), connectMs);
  }

  async #answer(id: string, sdp: string): Promise<void> {
    const link = await this.#open(id, false);
    try {
      await link.peer.setRemoteDescription({ type: 'offer', sdp });
      await this.#exchange(id, link, 'answer');
    } catch {
      // The other side offers again.
    }
  }

  async #answered(id: string, sdp: string): Promise<void> {
    const { offers, peer } = this.#links.get(id) ?? {};
    if (offers && peer?.signalingState === 'have-local-offer')
      await peer.setRemoteDescription({ type: 'answer', sdp }).catch(() => {});
  }

  async #open(id: string, offers: boolean, failures = 0): Promise<Link> {
    this.#drop(id);
    const peer = new RTCPeerConnection({ iceServers: this.needs.iceServers, bundlePolicy: 'max-bundle' });
    const sound = new Audio();
    const link: Link = { peer, sound, leaveSpeaker: playOnCallSpeaker(sound), offers, failures };
    this.#links.set(id, link);
    link.sound.autoplay = true;
    peer.ontrack = ({ track, streams: [stream = new MediaStream([track])] }) => (link.sound.srcObject = stream);
    peer.onconnectionstatechange = () => {
      // A window without a microphone only listens.
      this.#hears(id, peer.connectionState === 'connected' && sound.srcObject !== null);
      if (peer.connectionState === 'connected') link.failures = 0;
      else if (peer.connectionState === 'failed') void this.#again(id, link);
    };
    const track = await this.needs.microphone();
    if (this.#links.get(id) !== link) return link;
    if (track) {
      link.sender = peer.addTrack(track, new MediaStream([track]));
      await preferSpeech(link.sender).catch(() => {});
    } else if (offers) peer.addTransceiver('audio', { direction: 'recvonly' });
    return link;
  }

  async #exchange(id: string, { peer }: Link, op: 'offer' | 'answer'): Promise<void> {
    await peer.setLocalDescription();
    await waitAtMost(gatherMs, gathered(peer));
    const sdp = peer.localDescription?.sdp;
    if (sdp && this.#links.get(id)?.peer === peer) this.#send(id, { op, sdp: speechSdp(sdp) });
  }

  /** For as long as both are in the call: nothing else would let them hear each other again. */
  async #again(id: string, link: Link): Promise<void> {
    const isCurrent = () => this.#links.get(id) === link;
    if (!isCurrent() || !link.offers || link.isRestarting) return;
    link.isRestarting = true;
    const failures = link.failures + 1;
    await new Promise((resolve) => setTimeout(resolve, backoffDelay(failures, backoffTable.link)));
    link.isRestarting = false;
    if (isCurrent() && link.peer.connectionState !== 'connected') await this.#offer(id, failures);
  }

  #leave(id: string): void {
    this.#send(id, { op: 'bye' });
    this.#drop(id);
  }

  #drop(id: string): void {
    const link = this.#links.get(id);
    if (!link) return;
    this.#links.delete(id);
    this.#hears(id, false);
    link.peer.ontrack = link.peer.onconnectionstatechange = null;
    link.peer.close();
    link.sound.srcObject = null;
    link.leaveSpeaker();
  }

  #send(to: string, signal: CallSignal): void {
    this.needs.send(to, signal).catch(() => {});
  }
}

async function preferSpeech(sender: RTCRtpSender): Promise<void> {
  const parameters = sender.getParameters();
  const wished = { maxBitrate, priority: 'high', networkPriority: 'high' } as const;
  const encodings = parameters.encodings?.length ? parameters.encodings : [{}];
  await sender.setParameters({ ...parameters, encodings: encodings.map((one) => ({ ...one, ...wished })) });
}

const speech = {
  minptime: '10',
  useinbandfec: '1',
  usedtx: '1',
  stereo: '0',
  'sprop-stereo': '0',
  maxaveragebitrate: '40000',
};

/** Asks the other side for sound that suits speech: little of it, none in pauses, and able to lose packets. */
export function speechSdp(sdp: string): string {
  const type = /^a=rtpmap:(\d+) opus\/48000/im.exec(sdp)?.[1];
  if (!type) return sdp;
  const lines = sdp.split('\r\n');
  const start = `a=fmtp:${type} `;
  const old = lines.find((line) => line.startsWith(start));
  const given = (old?.slice(start.length) ?? '').split(';').flatMap((pair) => {
    const [key = '', value = ''] = pair.trim().split('=');
    return key ? [[key, value]] : [];
  });
  const line =
    start +
    Object.entries({ ...Object.fromEntries(given), ...speech })
      .map((pair) => pair.join('='))
      .join(';');
  return lines
    .flatMap((one) => (one === old ? line : !old && one.startsWith(`a=rtpmap:${type} `) ? [one, line] : one))
    .join('\r\n');
}
