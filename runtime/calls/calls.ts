import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import type { Services } from '../services.ts';
import { AudioPort } from './audio-port/audio-port.ts';
import { LiveParts } from './live/live-parts.ts';
import { CallPeers } from './log/call-peers.ts';
import { CallService } from './log/call-service.ts';
import { LookRequests } from './looks/look-requests.ts';
import { Rings } from './ring/rings.ts';
import { RealtimeSessions } from './sessions/realtime-sessions.ts';
import { TalkerVoice } from './talker/talker-voice.ts';
import { VoiceHub } from './voices/voice-hub.ts';

/** The company's calls. Each part reaches the others through `services.calls`. */
export class Calls {
  readonly log: CallService;
  readonly peers: CallPeers;
  readonly rings: Rings;
  readonly live: LiveParts;
  readonly voices: VoiceHub;
  readonly talker: TalkerVoice;
  readonly sessions: RealtimeSessions;
  readonly looks: LookRequests;
  readonly audioPort: AudioPort;

  constructor(services: Services, timers: Timers = unrefTimers) {
    // Whatever is built here finds the parts before it.
    services.calls = this;
    this.log = new CallService(services, timers);
    this.peers = new CallPeers(services, this.log);
    this.rings = new Rings(services, this.log, timers);
    this.live = new LiveParts(services, this.log, timers);
    this.talker = new TalkerVoice(services);
    this.voices = new VoiceHub(services, timers);
    this.sessions = new RealtimeSessions(services, timers);
    this.looks = new LookRequests(services.bus, timers);
    this.audioPort = new AudioPort(services);
    this.log.onEnd((_, callId) => this.talker.ended(callId));
  }

  /** Closes what a killed runtime left open, and counts it. */
  reconcile(): number {
    const closed = this.log.endLeftOpen();
    this.live.stops.holds.seed();
    this.rings.seed();
    return closed;
  }

  /** Records stay as they are: the next start closes them. */
  stop(): void {
    this.audioPort.stop();
    this.sessions.stop();
    this.voices.stop();
    this.live.stop();
    this.rings.stop();
    this.log.stop();
    this.talker.stop();
  }
}
