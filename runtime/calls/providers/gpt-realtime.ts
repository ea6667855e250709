import type { JsonObject } from '../../../common/json.ts';
import type { SocketVoiceConfig, SocketVoiceEvents } from '../voices/voice-engine.ts';
import { gptErrorText } from './gpt-errors.ts';
import { GptSession } from './gpt-session.ts';
import { openVoiceSocket, type ProviderAccess, type VoiceLine, voiceTexts } from './voice-socket.ts';

/** OpenAI's realtime voice, or one of a server that speaks its protocol. */
export function gptRealtime(
  access: ProviderAccess,
  config: SocketVoiceConfig,
  events: SocketVoiceEvents,
  signal?: AbortSignal,
): Promise<GptSession> {
  const protocol = {
    url: `${access.baseUrl.replace(/^http/i, 'ws')}/realtime?model=${encodeURIComponent(config.model)}`,
    headers: { Authorization: `Bearer ${access.key}` },
    confirms(frame: JsonObject) {
      if (frame.type === 'error') throw new Error(gptErrorText(frame));
      return frame.type === 'session.created';
    },
    begin: (line: VoiceLine) => new GptSession(line, config, events),
    closeTexts: { 1008: voiceTexts.keyRefused, 4001: voiceTexts.keyRefused },
  };
  return openVoiceSocket(access, protocol, events, signal);
}
