import {
  MediaStreamTrack,
  RTCPeerConnection,
  RTCRtpCodecParameters,
  RtpHeader,
  RtpPacket,
  serverReflexiveCandidate,
} from 'werift';
import { MulawDown, MulawUp } from '../../runtime/calls/audio-port/mulaw.ts';
import { askOnlyTheseStunServers } from '../../runtime/devices/direct/stack-guards.ts';
import { Ear } from './ear.ts';
import { type Mind, wholeMind } from './live-voice.ts';

const packetBytes = 160;
const packetMs = 20;
const silence = new Uint8Array(4800);

export interface SoundLine {
  sdp: string;
  flows(): boolean;
  close(): void;
}

/** The provider's end of a call's sound, in the telephone's μ-law. It tells of the words as they are heard and spoken. */
export async function answerSound(
  offer: string,
  given: Partial<Mind>,
  tell: (event: object) => void,
): Promise<SoundLine> {
  const mind = wholeMind(given);
  const codec = new RTCRtpCodecParameters({ mimeType: 'audio/PCMU', clockRate: 8000, channels: 1, payloadType: 0 });
  const peer = new RTCPeerConnection({ codecs: { audio: [codec], video: [] }, iceServers: [], iceUseTcp: false });
  const out = new MediaStreamTrack({ kind: 'audio' });
  let packets = 0;
  const say = async (text: string) => {
    const sound = new MulawDown().push(Buffer.concat([await mind.speak(text, 24_000), silence]));
    for (let at = 0; at < sound.length; at += packetBytes) {
      const header = new RtpHeader({ payloadType: 0, sequenceNumber: ++packets, timestamp: packets * packetBytes });
      out.writeRtp(new RtpPacket(header, Buffer.from(sound.subarray(at, at + packetBytes))));
      await new Promise((done) => setTimeout(done, packetMs));
    }
  };
  const ear = new Ear(24_000, {
    started() {},
    async ended(pcm) {
      const text = await mind.hear(pcm, 24_000);
      if (!text) return;
      tell({ type: 'session.input_transcript.delta', delta: text });
      const reply = mind.reply(text);
      if (typeof reply !== 'string') return;
      tell({ type: 'session.output_transcript.delta', delta: reply });
      await say(reply);
    },
  });
  peer.onTrack.subscribe((track) => {
    const up = new MulawUp();
    track.onReceiveRtp.subscribe(({ payload }) => ear.push(up.push(payload)));
  });
  await peer.setRemoteDescription({ type: 'offer', sdp: offer });
  const [transceiver] = peer.getTransceivers();
  await transceiver?.sender.replaceTrack(out);
  transceiver?.setDirection('sendrecv');
  askOnlyTheseStunServers(peer, [], serverReflexiveCandidate);
  await peer.setLocalDescription(await peer.createAnswer());
  return {
    sdp: peer.localDescription?.sdp ?? '',
    flows: () => peer.connectionState === 'connected',
    close: () => void peer.close(),
  };
}
