import type { SocketVoiceEngine } from '../voices/voice-engine.ts';
import { GeminiSession } from './gemini-session.ts';
import { geminiSetup } from './gemini-setup.ts';
import { openVoiceSocket, type ProviderAccess } from './voice-socket.ts';

const path = '/ws/google.ai.generativelanguage.v1beta.GenerativeService.BidiGenerateContent';

export function geminiLive(access: ProviderAccess): SocketVoiceEngine {
  return {
    id: 'gemini-live',
    open: (config, events, signal) =>
      openVoiceSocket(
        access,
        {
          url: new URL(access.baseUrl).origin.replace(/^http/, 'ws') + path,
          headers: { 'x-goog-api-key': access.key },
          setup: geminiSetup(config),
          confirms: (frame) => 'setupComplete' in frame,
          begin: (line) => new GeminiSession(line, config, events),
          closeTexts: {
            1007: 'Gemini Live refused the session setup.',
            1008: 'Gemini Live refused the session: check the API key and the model.',
          },
        },
        events,
        signal,
      ),
  };
}
