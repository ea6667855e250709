import { OstrelError } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import type { HeldVoice } from './held-voice.ts';

/** Gives the chat of a running call whose sound the device has. */
export function requireHolder({ calls: { log } }: Services, callId: string, key: string): string {
  const details = { callId };
  const running = log.running().find((call) => call.callId === callId);
  if (!running) throw new OstrelError('not_found', 'The call is not running.', { details });
  if (log.holder(callId) !== log.who(key))
    throw new OstrelError('forbidden', "Another device holds this call's audio.", { details });
  return running.conversationId;
}

export function requireVoice(voice: HeldVoice | undefined, callId: string): HeldVoice {
  if (voice) return voice;
  throw new OstrelError('not_found', 'No live voice runs in this call.', { details: { callId } });
}
