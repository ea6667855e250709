import type { WebSocket } from 'ws';
import { attempt } from '../../../common/attempt.ts';
import { audioPortFormat } from '../../../common/calls/call-constants.ts';
import { errorText, OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { RealtimeEvent } from '../../../common/methods/calls.ts';
import type { VoiceCandidate } from '../../../common/records/voice-offer.ts';
import { voiceEngineLabels } from '../../../common/records/voice-offer.ts';
import { coughMs } from '../../../common/sound/hush-times.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { voiceTraits } from '../../models/voices/voice-offers.ts';
import type { Services } from '../../services.ts';
import { SpeechEdges } from '../providers/speech-edges.ts';
import { audioPortKey } from '../voices/voice-hub.ts';
import { type AttachFrame, type PortSource, parseControlFrame } from './control-frame.ts';
import { liveLeg } from './live-leg.ts';
import { audioPortSeat, leaveCall, type OpenLeg, type PortEvent, type PortLeg, type PortProgram } from './port-leg.ts';
import { everyFrame, SoundQueue, silentFrame } from './port-sound.ts';

const mostUnsentBytes = 1_000_000;
const goodbyeMs = secondMs;

type LinkEvent =
  | PortEvent
  | { t: 'attached'; callId: string; conversationId: string; rate: number; frameBytes: number }
  | { t: 'ended'; reason?: string };

interface LinkNeeds {
  /** Speaks for this agent. */
  agentId?: string;
  /** Another program carries the sound of a call in this chat. */
  isTaken(chatId: string): boolean;
  gone(link: AudioPortLink): void;
}

/** A program of this PC that sends the sound of one call, and hears it. */
export class AudioPortLink {
  chatId?: string;
  #leg?: PortLeg;
  #isMuted = false;
  #isClosed = false;
  readonly #left = new AbortController();
  readonly #spoken = new SoundQueue();
  readonly #heard = new SoundQueue();
  #stopSound = () => {};

  constructor(
    private readonly socket: WebSocket,
    private readonly services: Services,
    private readonly needs: LinkNeeds,
  ) {
    socket.on('message', (data, isBinary) => {
      if (isBinary) this.#speak(data as Buffer);
      else void this.#control(data.toString());
    });
    socket.on('error', () => this.close());
    socket.once('close', () => this.close());
  }

  close(reason?: string): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#stopSound();
    this.#left.abort();
    this.#leg?.close(reason !== undefined && reason !== 'ended');
    this.#tell({ t: 'ended', ...(reason !== undefined && { reason }) });
    this.socket.close(1000);
    setTimeout(() => this.socket.terminate(), goodbyeMs).unref();
    this.needs.gone(this);
  }

  #speak(pcm: Buffer): void {
    if (this.#leg && !this.#isMuted && pcm.length % 2 === 0) this.#spoken.push(pcm);
  }

  async #control(text: string): Promise<void> {
    if (this.#isClosed) return;
    const frame = parseControlFrame(text);
    if (typeof frame === 'string') this.#tell({ t: 'error', message: frame });
    else if (frame.t === 'end') this.close('ended');
    else if (frame.t === 'mute') {
      this.#isMuted = frame.on;
      this.#spoken.clear();
    } else if (this.chatId !== undefined) {
      const message = 'This connection is already attached; open another for another call.';
      this.#tell({ t: 'error', message });
    } else
      try {
        await this.#attach(frame);
      } catch (error) {
        this.#tell({ t: 'error', message: errorText(error) || 'The call could not start.' });
        this.close('attach failed');
      }
  }

  async #attach({ chatId: given, callId, source: asked }: AttachFrame): Promise<void> {
    const { chats, calls } = this.services;
    const running = calls.log.running().find((call) => call.callId === callId);
    if (callId !== undefined && !running) throw new OstrelError('not_found', 'That call is not running on this PC.');
    const chatId = running?.conversationId ?? given ?? '';
    if (!chats.get(chatId)) throwNotFound('Chat');
    if (this.needs.isTaken(chatId))
      throw new OstrelError('conflict', 'Another program already carries the sound of the call in this chat.');
    const holder = calls.log.holder(calls.live.hub.ofChat(chatId)?.id ?? '');
    if (holder !== undefined && holder !== calls.log.who(audioPortKey))
      throw new OstrelError(
        'conflict',
        'A device carries the sound of the call in this chat: attach once it has ended.',
      );
    this.chatId = chatId;

    const source = this.#sourceOf(asked);
    const candidates = calls.voices.candidates();
    const transport = voiceTraits[candidates.find(({ offer }) => offer.available)?.offer.id ?? 'talker'].transport;
    if (transport === 'device-speech') throw new OstrelError('unavailable', noVoiceText(candidates));
    if (transport === 'socket' && source !== 'person')
      throw new OstrelError(
        'unavailable',
        'This voice cannot carry a caller yet: it takes everything it hears for your own voice. Audio of a caller or an app needs ChatGPT Live or GPT-Live; your own voice attaches with source "person".',
      );
    const place = { chatId, ...(callId !== undefined && { callId }), source, signal: this.#left.signal };
    const leg = await (transport === 'webrtc' ? liveLeg : relayedLeg)(this.services, place, this.#program());
    if (this.#isClosed) return leg.close(true);
    this.#leg = leg;
    this.#stopSound = everyFrame(() => this.#flow(leg));
    const { rate, frameBytes } = audioPortFormat;
    this.#tell({ t: 'attached', callId: leg.callId, conversationId: chatId, rate, frameBytes });
  }

  /** An agent is nobody's own voice. */
  #sourceOf(asked: PortSource): PortSource {
    const { agentId } = this.needs;
    if (agentId === undefined || (asked !== 'person' && asked !== 'app:port')) return asked;
    return `app:${this.services.agents.get(agentId)?.name ?? agentId}`;
  }

  #program(): PortProgram {
    return {
      sound: (pcm) => this.#heard.push(pcm),
      cut: () => this.#heard.clear(),
      tell: (event) => this.#tell(event),
      closed: (reason) => this.close(reason),
    };
  }

  /** 20 ms each way. A program that does not read is not waited for. */
  #flow(leg: PortLeg): void {
    leg.send(this.#spoken.next() ?? silentFrame);
    const heard = this.#heard.next();
    if (heard && this.socket.bufferedAmount < mostUnsentBytes) this.socket.send(heard);
  }

  #tell(event: LinkEvent): void {
    if (this.socket.readyState === this.socket.OPEN) this.socket.send(JSON.stringify(event));
  }
}

function noVoiceText(candidates: readonly VoiceCandidate[]): string {
  const plan = candidates.find(({ offer }) => offer.id === 'codex-live');
  if (plan?.account && plan.offer.why)
    return `No live voice is free for the Audio Port: ${voiceEngineLabels['codex-live']} – ${plan.offer.why}. End one of those calls and try again.`;
  return 'The Audio Port needs a live voice: turn on "Live voice with my ChatGPT plan" on your ChatGPT account, or pick an account with an API key for Voice conversation in Settings › Models. The free voice has no port leg yet.';
}

const pauseMs = 200;

/** To a voice whose sound flows over this runtime. */
const relayedLeg: OpenLeg = async (services, { chatId, callId: given, signal }, program) => {
  const { sessions } = services.calls;
  const options = { ...(given !== undefined && { callId: given }), source: 'person' as const };
  const { sessionId, callId } = await sessions.open(chatId, audioPortSeat('person'), signal, options);
  follow(services, sessionId, program, signal).catch(() => program.closed('The realtime session ended.'));
  let cough: NodeJS.Timeout | undefined;
  const cut = () => attempt(() => sessions.interrupt(sessionId, audioPortKey));
  const began = () => {
    cough = setTimeout(cut, coughMs).unref();
  };
  const edges = new SpeechEdges(began, () => clearTimeout(cough), pauseMs);
  return {
    callId,
    send(pcm) {
      edges.push(pcm);
      // It may have ended a moment ago, which is told of in its own time.
      attempt(() => sessions.send(sessionId, audioPortKey, Buffer.from(pcm).toString('base64')));
    },
    close() {
      edges.close();
      clearTimeout(cough);
      attempt(() => sessions.close(sessionId, audioPortKey));
      leaveCall(services, callId);
    },
  };
};

async function follow(services: Services, sessionId: string, program: PortProgram, signal: AbortSignal): Promise<void> {
  const { sessions } = services.calls;
  for (let after = 0; !signal.aborted; ) {
    const { events, next, closed } = await sessions.pull(sessionId, audioPortKey, after, signal);
    for (const event of events) give(event, program);
    if (closed !== undefined) {
      program.closed(closed);
      return;
    }
    after = next;
  }
}

function give(event: RealtimeEvent, program: PortProgram): void {
  if (event.type === 'audio') program.sound(Buffer.from(event.data, 'base64'));
  else if (event.type === 'error') program.tell({ t: 'error', message: event.message });
  else {
    if (event.type === 'interrupted') program.cut();
    program.tell({ t: 'speaking', who: event.type === 'speaking' ? 'voice' : null });
  }
}
