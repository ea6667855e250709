import type { JsonObject } from '../../../common/json.ts';
import { accountHeaders } from '../../models/http/account-headers.ts';
import { SpokenAnswers } from '../voices/spoken-answers.ts';
import type { VoiceConfig, VoiceEvents } from '../voices/voice-engine.ts';
import { gptErrorText } from './gpt-errors.ts';
import { GptSession } from './gpt-session.ts';
import { openVoiceSocket, type ProviderAccess, type VoiceLine, voiceTexts } from './voice-socket.ts';

/** OpenAI's realtime voice, or one of a server that speaks its protocol. */
export function gptRealtime(
  access: ProviderAccess,
  config: VoiceConfig,
  events: VoiceEvents,
  signal?: AbortSignal,
): Promise<GptSession> {
  const answers = new SpokenAnswers(access.services.clock, events, access.play);
  const protocol = {
    url: `${access.baseUrl.replace(/^http/i, 'ws')}/realtime?model=${encodeURIComponent(access.model)}`,
    headers: accountHeaders(access.key),
    confirms(frame: JsonObject) {
      if (frame.type === 'error') throw new Error(gptErrorText(frame));
      return frame.type === 'session.created';
    },
    begin: (line: VoiceLine) => new GptSession(line, access.model, config, events, answers),
    closeTexts: { 1008: voiceTexts.keyRefused, 4001: voiceTexts.keyRefused },
  };
  return openVoiceSocket(access, protocol, events, signal);
}
