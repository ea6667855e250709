import { attempt } from '../../../common/attempt.ts';
import type { Services } from '../../services.ts';
import { isPersonSource } from '../../visibility/whose-voice.ts';
import type { CallSeat } from '../call-seat.ts';
import { audioPortKey } from '../voices/voice-hub.ts';
import type { PortSource } from './control-frame.ts';

/** It joins calls, and neither answers a ring nor takes a call over: only people do. */
export function audioPortSeat(source: PortSource): CallSeat {
  const seat = { key: audioPortKey, name: 'Audio Port', personId: undefined };
  return isPersonSource(source) ? seat : { ...seat, stranger: source };
}

export type PortEvent =
  | { t: 'transcript'; who: 'person' | 'voice'; text: string; final: boolean }
  | { t: 'speaking'; who: 'voice' | null }
  | { t: 'error'; message: string };

/** The program at the other end. */
export interface PortProgram {
  sound(pcm: Uint8Array): void;
  /** It is not to play what it has not played yet. */
  cut(): void;
  tell(event: PortEvent): void;
  closed(reason?: string): void;
}

export interface PortPlace {
  chatId: string;
  callId?: string;
  source: PortSource;
  /** Aborted once the program is gone. */
  signal: AbortSignal;
}

/** The way of a program's sound to the voice of its call. */
export interface PortLeg {
  callId: string;
  /** 20 ms of PCM. */
  send(pcm: Uint8Array): void;
  /** Leaves the call. With `atOnce`, not even the last words are waited for. */
  close(atOnce: boolean): void;
}

/** Nothing when it has left, or the call has ended. */
export function leaveCall({ calls }: Pick<Services, 'calls'>, callId: string): void {
  attempt(() => calls.log.end(callId, audioPortKey));
}

export type OpenLeg = (services: Services, place: PortPlace, program: PortProgram) => Promise<PortLeg>;
