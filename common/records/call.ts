// A call belongs to one chat. It is kept as a quiet status line there, whose `meta.call` is its record.
import type { CallDevice, CallPersonId } from '../calls/call-ids.ts';
import type { CallState } from '../calls/call-state.ts';
import type { VoiceEngineId, VoiceOffer } from './voice-offer.ts';

/** A device in a call. */
export interface CallParticipant {
  /** "device:<key>". */
  participant: string;
  name: string;
  /** The PC that it belongs to. */
  pc?: string;
  person?: string;
  personId?: CallPersonId;
  /** Of a colleague: their id in the company. */
  memberId?: string;
}

/** A colleague who is called into a running call and has not come. Their own PCs read here that they ring. */
export interface CalledPerson {
  memberId: string;
  personId: CallPersonId;
  name: string;
  /** Who calls, by name. */
  by: string;
  /** An agent's id, when it is one. */
  agentId?: string;
  why: string;
  alert: RingAlert;
  until: number;
  /** The names of the devices that ring. */
  devices: string[];
  /** They do not come. Until an older version is told, `until` says the same. */
  end?: 'declined' | 'missed';
}

/** Something said in a call. */
export interface CallLine {
  at: number;
  /** "agent:<id>", "device:<key>", "caller:<name>" or "app:<name>". */
  from: string;
  name: string;
  text: string;
  messageId: string;
}

/** What an agent rings for. */
export interface RingReason {
  /** The agent that rings. */
  by: string;
  /** The colleagues for whom it does; an older version left them out. */
  behind?: string[];
  why: string;
  /** What it says first. */
  say?: string;
}

export interface CallRing extends RingReason {
  /** Whom it is for; the owner when it doesn't say. */
  person?: string;
  until: number;
  alert?: RingAlert;
  devices?: string[];
  /** It rings on each other PC, too, that the person uses then: only that PC knows. */
  whereUsed?: true;
  urgent?: true;
  /** Agents that ring along. */
  also?: string[];
  /** What for; an older version left it out. */
  alsoFor?: RingReason[];
  answeredAt?: number;
  declined?: { at: number; name: string };
}

export interface CallSummary {
  /** Names of the agents that were in, and of those that only listened. */
  in: string[];
  listened: string[];
  /** When the work was stopped. */
  stops: number[];
  /** When the voices took something on meanwhile. */
  given?: number[];
  engine?: VoiceEngineId;
  /** From a version that did not write `byPc`. */
  costUsd?: number;
  verdicts?: Record<string, string>;
  text?: string;
}

/** An agent that was in the call or listened. It reads what was said while it was there, and nothing else. */
export interface CallAttendance {
  id: string;
  /** When it came, left, came again. An odd number of times: it is there now. */
  times: number[];
  /** It took part, and did not only listen. */
  spoke?: true;
}

/** What a stop took from an agent. */
export interface CallStoppedWork {
  agentId: string;
  /** When, as in the summary; versions before 0.3.47 leave it out. */
  at?: number;
  /** It was stopped then, too, on PCs that had lost each other. */
  also?: number[];
  conversationId?: string;
  taskId?: string;
  /** It was at work; else it had only been given something to do. */
  ran: boolean;
  /** The chats in which it would take up again by itself what it had begun, as after a turn that failed. */
  begun?: string[];
  /** The titles of its split parts that were stopped too. */
  parts: string[];
  doing: string;
  /** For whom it worked, as wakes say it. */
  wokenBy: readonly { id: string; answers?: string }[];
}

/** What a voice took on while the work was stopped. */
export interface GivenMeanwhile extends Pick<CallStoppedWork, 'agentId' | 'at' | 'wokenBy'> {
  text: string;
}

/** The person has stopped the agents' work, until they let it go on. */
export interface CallStop {
  at: number;
  by: 'word' | 'button' | 'voice';
  work: CallStoppedWork[];
  /** What the voices took on meanwhile, for whom and by whose word: it begins when the work goes on. */
  given?: GivenMeanwhile[];
  /** How many sentences they have said since. */
  explained: number;
  /** Nobody let it go on: it stays stopped for good. */
  left?: true;
}

/** What one PC did for the call while it held it. */
export interface CallShare {
  pc: string;
  /** All that was booked there for the call's voices. */
  costUsd?: number;
  /** When the newest line was said that each agent has read. */
  read?: { id: string; at: number }[];
  /** Lines that its voice has not answered, for whoever holds the call since then. */
  left?: { since: number; lines: string[] };
}

export interface VoiceFailure {
  at: number;
  engine: string;
  why: string;
  /** The person has to do something. */
  act?: true;
}

/**
 * All that is known of a call. `participant`, `name`, `pc`, `person` and `personId` are those of the device that holds its
 * sound. That device's PC alone writes the record, but for `byPc`. Versions before 0.3.45 keep what they don't know.
 */
export interface CallRecord extends CallParticipant {
  id: string;
  startedAt: number;
  /** The last ones, the oldest first. */
  lines: CallLine[];
  joined?: CallParticipant[];
  called?: CalledPerson[];
  /** When that device took the call over; unset for the one that began it. */
  heldSince?: number;
  /** The holder has left, and others are still in. */
  holderOut?: true;
  /** Several people were in it at a time. */
  met?: true;
  endedAt?: number;
  ring?: CallRing;
  /** Agents that take part, who rang first. */
  agents?: string[];
  /** Agents that are in now, the lead first. */
  present?: string[];
  /** They speak by a live voice, which the device that holds the call passes on. Else each device reads them aloud. */
  liveVoice?: true;
  attendance?: CallAttendance[];
  /** When it first had a voice that is paid by use: it ends an hour after that. */
  paidSince?: number;
  stop?: CallStop;
  /** Each PC writes its own, also after it has given the call away. */
  byPc?: CallShare[];
  summary?: CallSummary;
  voiceFailures?: VoiceFailure[];
}

/** A call that rings or runs now, for all who may take part. */
export interface ListedCall {
  callId: string;
  rowId: string;
  conversationId: string;
  state: 'ringing' | 'running';
  // While it runs
  members?: CallMember[];
  /** Its devices or, among several people, these. */
  device?: string;
  /** The key of the device that holds it. */
  holder?: CallDevice;
  /** The person may take it over to another of their devices. */
  move?: true;
  /** A colleague's PC holds it. */
  others?: true;
  /** Only colleagues are in its chat, and it is listed for them alone. */
  colleagues?: true;
  /** Its agents speak by a live voice, on the device that holds it. */
  liveVoice?: true;
  /** One person is in it, and nobody who hears them yet: it rings for the others, or they are not there. */
  unheard?: true;
  /** It runs, and a person or an agent calls this person into it. */
  calledBy?: 'person' | 'agent';
  // When somebody rang
  agentName?: string;
  why?: string;
  until?: number;
  /** How this PC rings, or the phone that asks. */
  alert?: RingAlert;
  /** How the phones ring that were chosen, by device. */
  phones?: Record<string, RingAlert>;
  /** Agents that ring along, by name, and what for. */
  also?: string[];
  say?: string;
  /** What was said last. */
  last?: Pick<CallLine, 'name' | 'text'>;
}

export interface CallMember {
  kind: 'agent' | 'person';
  id?: string;
  name: string;
  device?: string;
}

export type RingAlert = 'sound' | 'display';

/** Who hears the call. Whoever is listening says nothing, until a person, an agent or the switchboard brings them in. */
const hears = { in: true, listening: true, knocking: false, out: false };

export type CallRole = keyof typeof hears;

export function hearsCall(role: CallRole): boolean {
  return hears[role];
}

export interface LiveCallAgent {
  agentId: string;
  name: string;
  role: CallRole;
  /** Who gave it: "start", "gate", "person" or "agent:<id>". */
  by: string;
  since: number;
  why?: string;
  speaking: boolean;
  /** Its work is on hold. */
  held?: boolean;
  doing?: string;
  working?: boolean;
}

export interface LiveCallPerson {
  id: string;
  name: string;
  state: 'in' | 'left' | 'ringing';
  devices: string[];
}

export interface CallCaption {
  at: number;
  /** "voice:<agentId>", "person", "agent:<agentId>", a line's source, or "system". */
  from: string;
  name: string;
  text: string;
  partial?: true;
  /** So much of it has been heard; unset for all. */
  heardChars?: number;
  source?: string;
}

export interface CallVoice extends Pick<VoiceOffer, 'paid' | 'unofficial'> {
  engine: VoiceEngineId;
  model: string;
  transport: VoiceTransport;
  account?: string;
  mode: 'live' | 'quiet';
  wordsSpoken: number;
  costUsd?: number;
  planStatus?: string;
}

/** Where the sound flows: straight to the provider, through the runtime, or only within the page. */
export type VoiceTransport = 'webrtc' | 'socket' | 'device-speech';

/** What goes on in a call, for all who show it. A change makes a new one; the one with the highest `seq` counts. */
export interface LiveCallState {
  callId: string;
  conversationId: string;
  /** The agents of the chat, the whole company, or chosen ones. */
  scope: 'chat' | 'system' | 'pick';
  state: CallState;
  startedAt: number;
  /** Empty when there is none. */
  lead: string;
  agents: LiveCallAgent[];
  people: LiveCallPerson[];
  caption: CallCaption[];
  media: { leg: 'device'; holder: CallDevice | ''; transport: VoiceTransport };
  voice?: CallVoice;
  gate?: { pending: boolean };
  floor?: CallFloor;
  shares?: { device: string; name: string; shows: 'screen' | 'camera' }[];
  /** When the person said "stop" last: nothing of what was to be said until then is heard any more. */
  silencedAt?: number;
  stop?: Pick<CallStop, 'at' | 'by'> & { agents: string[]; doing: Record<string, string> };
  seq: number;
}

/** Whose turn it is to speak. */
export interface CallFloor {
  /** It may speak now, and has not begun. */
  next?: FloorWish;
  /** The first in line comes first. */
  queue: FloorWish[];
  /** Turns of agents since the person last spoke. */
  aiChain: number;
}

export interface FloorWish {
  agentId: string;
  /** The person named it or tapped on it, or the switchboard thinks that it has something to add. */
  why: 'named' | 'tap' | 'bid';
  about: string;
  at: number;
  expiresAt: number;
}
