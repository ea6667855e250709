import type { CallPersonId } from '../../../common/calls/call-ids.ts';
import type { CallRecord, LiveCallState } from '../../../common/records/call.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { SpeechSource } from '../../visibility/whose-voice.ts';
import type { WhoseWords } from '../../visibility/whose-words.ts';
import type { CommandWords } from './commands/match-command.ts';
import type { LiveCall, RecordChange } from './live-call.ts';

/** The calls that this PC holds, as their records in the chats have them. */
export interface CallLog {
  running(): { callId: string; conversationId: string }[];
  record(conversationId: string, callId: string): CallRecord | undefined;
  onStart(listener: (conversationId: string, callId: string) => void): () => void;
  /** Not `ended`: it goes on on another PC. */
  onEnd(listener: (conversationId: string, callId: string, ended: boolean) => void): () => void;
  /** Also once the call has ended. Gives the record as it reads then; nothing when it could not be written. */
  write(callId: string, change: RecordChange): CallRecord | undefined;
}

export interface CallTeam {
  /** The chat's agents, without archived ones and those who left. The one who leads it comes first. */
  agentsOf(conversationId: string): { id: string; name: string }[];
  nameOf(agentId: string): string;
  /** It reads the chat, or may: else a person has to let it in. */
  isOpenTo(conversationId: string, agentId: string): boolean;
  person(): { id?: string; name: string; personId?: CallPersonId };
}

export interface HubNeeds {
  log: CallLog;
  team: CallTeam;
  clock: Clock;
  timers: Timers;
  publish(state: LiveCallState): void;
  /** The lines of turns for others that the owner answers when they speak in the chat now. */
  answers(conversationId: string): string[];
  /** Asks the device that holds the call to open the agent's own voice. */
  openVoice(callId: string, agentId: string): void;
  isFloorOn(): boolean;
  /** All agent work is stopped. */
  isHeld(): boolean;
  commandWords(): CommandWords;
  warn(message: string, callId: string, error: unknown): void;
}

/** For whom a voice acts now. */
export interface Askers {
  /** All who have spoken since it answered last: what it hands over may be any of theirs. */
  whose: WhoseWords;
  /** Who spoke last, and so stops the work or lets it go on. */
  speaker: WhoseWords;
}

/** What follows from a call's lines lies with others. They join once the hub stands. */
export interface CallParts {
  /** Each agent is to answer the person's last words with its own work, and to add this to them. */
  addressed(call: LiveCall, agentIds: string[], about?: string): void;
  /** A line was heard. */
  utterance(call: LiveCall): void;
  /** A voice has said something, or has ended its answer. */
  answered(call: LiveCall): void;
  /** Gives why the agent does not begin now, for the person. */
  delegated(
    call: LiveCall,
    agentId: string,
    asked: { text: string; mode: 'now' | 'next'; whose: WhoseWords; source: SpeechSource },
  ): string | undefined;
  /** Gives the agents whose work is stopped. */
  stop(call: LiveCall, by: 'word' | 'voice', whose: WhoseWords): string[];
  resume(call: LiveCall, how: 'word' | 'typed', text?: string, by?: { whose: WhoseWords; name?: string }): void;
  /** Who is in, or who has a voice, is different: voices need new instructions. */
  roles(call: LiveCall): void;
  ended(call: LiveCall, ended: boolean): void;
  toolCall(call: LiveCall, name: string, args: unknown, by: Askers): Promise<string>;
}
