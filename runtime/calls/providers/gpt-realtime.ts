import type { SocketVoiceEngine } from '../voices/voice-engine.ts';
import { gptErrorText } from './gpt-errors.ts';
import { GptSession } from './gpt-session.ts';
import { openVoiceSocket, type ProviderAccess, voiceTexts } from './voice-socket.ts';

/** OpenAI's realtime voice, or one of a server that speaks its protocol. */
export function gptRealtime(access: ProviderAccess): SocketVoiceEngine {
  return {
    id: 'openai-realtime',
    open: (config, events, signal) =>
      openVoiceSocket(
        access,
        {
          url: `${access.baseUrl.replace(/^http/i, 'ws')}/realtime?model=${encodeURIComponent(config.model)}`,
          headers: { Authorization: `Bearer ${access.key}` },
          confirms(frame) {
            if (frame.type === 'error') throw new Error(gptErrorText(frame));
            return frame.type === 'session.created';
          },
          begin: (line) => new GptSession(line, config, events),
          closeTexts: { 1008: voiceTexts.keyRefused, 4001: voiceTexts.keyRefused },
        },
        events,
        signal,
      ),
  };
}
