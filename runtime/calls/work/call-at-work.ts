import type { CallRecord, CallRole, LiveCallAgent, LiveCallState } from '../../../common/records/call.ts';
import type { Answering, SpeechSource } from '../../visibility/whose-voice.ts';
import type { VoiceSession } from '../voices/voice-engine.ts';
import type { LineInCall } from '../words/call-line-text.ts';

/** What the agents' work needs of a live call. */
export interface CallAtWork extends Answering {
  readonly id: string;
  readonly state: Readonly<LiveCallState>;
  /** The oldest first. Of a long call, the first ones are gone. */
  readonly lines: readonly LineInCall[];
  /** Who speaks into each voice, and hears it. */
  readonly seats: ReadonlyMap<string, SpeechSource>;
  /** Those at the Audio Port who ever did. */
  readonly strangers: ReadonlySet<SpeechSource>;
  readonly voices: ReadonlyMap<string, Pick<VoiceSession, 'redirect'>>;
  readonly record: Readonly<CallRecord>;
  agent(agentId: string): LiveCallAgent | undefined;
  withRole(role: CallRole): LiveCallAgent[];
  /** The live state follows. */
  write(change: (record: CallRecord) => CallRecord): void;
}

/** What the agents' work needs of the hub. */
export interface LiveCalls {
  get(callId: string): CallAtWork | undefined;
  /** Still the call that it was before an `await`. */
  has(call: CallAtWork): boolean;
  /** Where the agent takes part or listens. */
  ofAgent(agentId: string): CallAtWork[];
  setRole(call: CallAtWork, change: { agentId: string; role: CallRole; by: string; why?: string }): void;
  /** Nobody speaks any more, nor has anything to say. */
  silence(call: CallAtWork): void;
}

export function nextSeqOf({ lines }: Pick<CallAtWork, 'lines'>): number {
  return (lines.at(-1)?.seq ?? -1) + 1;
}
