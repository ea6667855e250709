import type { MediaStreamTrack, RTCPeerConnection, RtpPacket } from 'werift';
import { OstrelError } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { askOnlyTheseStunServers, guard } from '../../devices/direct/stack-guards.ts';
import type { Services } from '../../services.ts';
import { SpeechEdges } from '../providers/speech-edges.ts';
import type { VoiceLeg } from '../voices/held-voice.ts';
import type { VoiceEvents } from '../voices/voice-engine.ts';
import { MulawDown, MulawUp } from './mulaw.ts';
import { audioPortSeat, leaveCall, type OpenLeg, type PortLeg, type PortPlace, type PortProgram } from './port-leg.ts';
import { everyFrame, silentFrame } from './port-sound.ts';

/** Shorter than the provider's: while the person speaks, its answer would be silenced. */
const pauseMs = 200;
const lastWordsMs = 2.5 * secondMs;

/** To a voice that is heard straight from its provider. */
export const liveLeg: OpenLeg = async (services, place, program) => {
  const { log } = services.calls;
  const { chatId, callId: given, source, signal } = place;
  const seat = audioPortSeat(source);
  const callId =
    given === undefined ? log.start(chatId, seat, signal) : log.attach(chatId, given, seat, { signal }).callId;
  const line = new LiveLine(services, callId, place, program);
  try {
    await line.open();
    return line;
  } catch (error) {
    line.close(true);
    throw error;
  }
};

class LiveLine implements PortLeg {
  #media: WebRtcLeg;
  #isCut = false;
  #isRenewing = false;
  #isClosed = false;
  readonly #edges: SpeechEdges;

  constructor(
    private readonly services: Services,
    readonly callId: string,
    private readonly place: PortPlace,
    private readonly program: PortProgram,
  ) {
    this.#media = this.#newMedia();
    const tell = (type: string) => () =>
      void guarded(services.log, 'audio port: speech not told', () =>
        services.calls.voices.main(callId)?.feed({ type }),
      );
    this.#edges = new SpeechEdges(tell('tamsel.speech_started'), tell('tamsel.speech_stopped'), pauseMs);
  }

  async open(): Promise<void> {
    const { voices } = this.services.calls;
    const { signal } = this.place;
    const { sdp } = await voices.connect(this.callId, this.#leg(), await this.#media.offer());
    const voice = voices.main(this.callId);
    if (signal.aborted || !voice) throw new OstrelError('conflict', 'The call ended while its voice opened.');
    voice.listeners.push(this.#heard());
    const left = () => this.#media.close();
    signal.addEventListener('abort', left);
    await this.#media.answer(sdp).finally(() => signal.removeEventListener('abort', left));
  }

  send(pcm: Uint8Array): void {
    this.#edges.push(pcm);
    this.#media.send(pcm);
  }

  close(atOnce: boolean): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#edges.close();
    const voice = this.services.calls.voices.main(this.callId);
    leaveCall(this.services, this.callId);
    const media = this.#media;
    if (atOnce || !voice || voice.isClosed) {
      media.close();
      return;
    }
    // The provider still puts the last words down.
    media.setOutputCut(true);
    const stop = everyFrame(() => media.send(silentFrame));
    const end = () => {
      stop();
      media.close();
    };
    setTimeout(end, lastWordsMs).unref();
  }

  #newMedia(): WebRtcLeg {
    const media: WebRtcLeg = new WebRtcLeg({
      sound: (pcm) => this.program.sound(pcm),
      closed: (reason) => {
        if (media === this.#media) this.program.closed(reason);
      },
    });
    return media;
  }

  #leg(): VoiceLeg {
    const { source } = this.place;
    const { key, name } = audioPortSeat(source);
    return {
      key,
      name,
      source,
      cut: (on) => {
        this.#isCut = on;
        this.#media.setOutputCut(on);
        if (on) this.program.cut();
      },
      renew: () =>
        void guardedAsync(this.services.log, 'audio port: voice not renewed', () => this.#renew(), {
          callId: this.callId,
        }),
    };
  }

  /** The voice stays mute: on a new line it may speak. */
  async #renew(): Promise<void> {
    if (this.#isClosed || this.#isRenewing) return;
    this.#isRenewing = true;
    const media = this.#newMedia();
    try {
      const { sdp } = await this.services.calls.voices.renew(this.callId, this.#leg(), await media.offer());
      if (this.#isClosed) return media.close();
      await media.answer(sdp);
      media.setOutputCut(this.#isCut);
      const before = this.#media;
      this.#media = media;
      before.close();
    } catch (error) {
      media.close();
      throw error;
    } finally {
      this.#isRenewing = false;
    }
  }

  #heard(): Partial<VoiceEvents> {
    const { program } = this;
    const transcript = (who: 'person' | 'voice', final: boolean) => (text: string) =>
      program.tell({ t: 'transcript', who, text, final });
    return {
      heardPartial: transcript('person', false),
      heard: transcript('person', true),
      said: transcript('voice', true),
      answerStarted: () => program.tell({ t: 'speaking', who: 'voice' }),
      answerDone: () => program.tell({ t: 'speaking', who: null }),
      closed: (reason) => program.closed(reason),
    };
  }
}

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
class WebRtcLeg {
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
