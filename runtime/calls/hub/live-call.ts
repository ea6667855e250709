import type { CallRecord, CallRole, LiveCallAgent, LiveCallState } from '../../../common/records/call.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { SpeechSource } from '../../visibility/whose-voice.ts';
import type { WhoseWords } from '../../visibility/whose-words.ts';
import type { VoiceSession } from '../voices/voice-engine.ts';
import type { LineInCall } from '../words/call-line-text.ts';
import { captionOf, withCaption } from './captions.ts';
import type { PersonTurn } from './person-turn.ts';
import type { SpeakingOrder } from './speaking-order.ts';

const linesKept = 2000;
const publishEveryMs = 250;

/** The key of the call's main voice; an agent's own one has the agent's id. */
export const mainVoice = '';

export interface LiveCallNeeds {
  clock: Clock;
  timers: Timers;
  publish(state: LiveCallState): void;
  answers(): string[];
  /** Gives the record as it reads then; nothing when it could not be written. */
  write(change: RecordChange): CallRecord | undefined;
  /** What the live state takes from the record. */
  shown(record: CallRecord, state: LiveCallState): Partial<LiveCallState>;
}

/** `at`: when it was said, if not just now. */
export type NewLine = Omit<LineInCall, 'seq' | 'at'> & { at?: number };

export type RecordChange = (record: CallRecord) => CallRecord;

export interface Knock {
  why: string;
  whose: WhoseWords;
  /** By people who are not to learn what for. */
  isOverheard?: boolean;
}

/** A call that this PC holds: its record, its state for all to see, what was said in it, and its voices. */
export class LiveCall {
  readonly voices = new Map<string, VoiceSession>();
  /** Who speaks into each voice, and hears it. */
  readonly seats = new Map<string, SpeechSource>();
  /** Those at the Audio Port who ever did. */
  readonly strangers = new Set<SpeechSource>();
  /** Others for whom agents told the voices something, which these have not put into words yet. */
  readonly toldFor = new Set<string>();
  /** The voice whose hearing counts. */
  ear?: string;
  /** Both are set by the hub as it opens the call. */
  person!: PersonTurn;
  speakingOrder!: SpeakingOrder;
  /** The oldest first. */
  readonly lines: LineInCall[] = [];
  /** The sentence that the person says now held a stop word. */
  stopWord = false;
  /** What agents that knock have to say, and for whom. */
  readonly knocks = new Map<string, Knock>();
  /** What the agents that rang say first. It waits for a voice. */
  openings: { by: string; say: string }[] = [];
  /** Until the person says something else, nobody new is asked to speak. */
  isSilenced = false;

  #nextSeq = 0;
  #lastTime = 0;
  #publishedAt = Number.NEGATIVE_INFINITY;
  #timer: unknown;

  constructor(
    public state: Readonly<LiveCallState>,
    /** As it was written or heard of last. */
    public record: Readonly<CallRecord>,
    private readonly needs: LiveCallNeeds,
  ) {}

  get id(): string {
    return this.state.callId;
  }

  answers(): string[] {
    return this.needs.answers();
  }

  write(change: RecordChange): void {
    this.follow(this.needs.write(change) ?? change(this.record));
  }

  /** The record reads otherwise now. */
  follow(record: CallRecord): void {
    this.record = record;
    this.change(this.needs.shown(record, this.state), true);
  }

  /** Published at once, or with others at most every 250 ms. */
  change(changes: Partial<LiveCallState>, atOnce = false): void {
    this.state = { ...this.state, ...changes, seq: this.state.seq + 1 };
    const waitMs = Math.min(publishEveryMs, this.#publishedAt + publishEveryMs - this.needs.clock.now());
    if (atOnce || waitMs <= 0) this.#publish();
    else this.#timer ??= this.needs.timers.set(() => this.#publish(), waitMs);
  }

  agent(agentId: string): LiveCallAgent | undefined {
    return this.state.agents.find((agent) => agent.agentId === agentId);
  }

  withRole(role: CallRole): LiveCallAgent[] {
    return this.state.agents.filter((agent) => agent.role === role);
  }

  /** For whom the main voice speaks: of those without a voice of their own whose turn it is, else the lead. */
  speaker(): string {
    const { lead, floor } = this.state;
    const ids = this.withRole('in').flatMap(({ agentId }) => (this.voices.has(agentId) ? [] : [agentId]));
    return [floor?.next?.agentId, lead].find((id) => id !== undefined && ids.includes(id)) ?? ids[0] ?? lead;
  }

  /** No two things happen in a call at one time, so that it is known who was there for a line. */
  time(now = this.needs.clock.now()): number {
    this.#lastTime = Math.max(now, this.#lastTime + 1);
    return this.#lastTime;
  }

  addLine({ at, ...line }: NewLine): LineInCall {
    const added = { ...line, at: this.time(at), seq: this.#nextSeq++ };
    this.lines.push(added);
    if (this.lines.length > linesKept) this.lines.shift();
    const { caption, voice } = this.state;
    const spoken = voice && line.words && { voice: { ...voice, wordsSpoken: voice.wordsSpoken + line.words } };
    this.change({ caption: withCaption(caption, captionOf(added)), ...spoken });
    return added;
  }

  close(): void {
    this.needs.timers.clear(this.#timer);
  }

  #publish(): void {
    this.needs.timers.clear(this.#timer);
    this.#timer = undefined;
    this.#publishedAt = this.needs.clock.now();
    this.needs.publish(this.state);
  }
}
