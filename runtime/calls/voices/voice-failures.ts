import { errorText, OstrelError } from '../../../common/errors.ts';
import type { VoiceFailure } from '../../../common/records/call.ts';
import type { VoiceEngineId } from '../../../common/records/voice-offer.ts';
import { voiceEngineLabels } from '../../../common/records/voice-offer.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

const failuresKept = 10;
const whyChars = 300;

export interface FailedVoice {
  chatId: string;
  callId: string;
  engine: VoiceEngineId;
}

export interface MissedVoice {
  engine: VoiceEngineId;
  /** When the person can do something about it. */
  why?: string;
}

/** Keeps why a voice failed with its call. Gives the reason when the person can do something about it. */
export function noteVoiceFailure(
  { calls, clock, log, secrets }: Services,
  what: string,
  { chatId, callId, engine }: FailedVoice,
  error: unknown,
  fields: Record<string, string> = {},
): string | undefined {
  const why = firstChars(secrets.redact(errorText(error)), whyChars);
  const act = error instanceof OstrelError && error.details?.act === true;
  log.info(what, { callId, engine, why, ...fields });
  const failure: VoiceFailure = { at: clock.now(), engine, why, ...(act && { act }) };
  const found = callId ? calls.log.rows.find(chatId, callId) : undefined;
  if (found)
    calls.log.rows.update(found.row.id, (record) => ({
      ...record,
      voiceFailures: [...(record.voiceFailures ?? []), failure].slice(-failuresKept),
    }));
  return act ? why : undefined;
}

export function lastVoiceFailure(
  { calls }: Services,
  { chatId, callId, engine }: FailedVoice,
): VoiceFailure | undefined {
  return calls.log.record(chatId, callId)?.voiceFailures?.findLast((failure) => failure.engine === engine);
}

/** `missed`: the voice that did not connect; none for one that ended. `other`: the one that speaks instead. */
export function otherVoiceNote(missed: VoiceEngineId | undefined, why?: string, other?: VoiceEngineId): string {
  const what = missed ? `${voiceEngineLabels[missed]} didn't connect` : 'The live voice ended';
  const reason = withoutEnd(why ?? '', /[. ]/);
  const instead = other && (other === 'talker' ? 'the free voice' : voiceEngineLabels[other]);
  return `${what}${reason ? `: ${reason}` : ''}${instead ? ` – using ${instead}` : ''}.`;
}

/** For the people in the call, in its chat and its record. */
export function noteInCall(
  { chats, log }: Pick<Services, 'chats' | 'log'>,
  { chatId, callId }: Pick<FailedVoice, 'chatId' | 'callId'>,
  text: string,
): void {
  const post = () => chats.status(chatId, { type: 'note', text, details: { callId } });
  guarded(log, 'call voice note not posted', post, { callId });
}
