import type { SocketVoiceConfig, SocketVoiceEvents } from '../voices/voice-engine.ts';
import { GeminiSession } from './gemini-session.ts';
import { geminiSetup } from './gemini-setup.ts';
import { openVoiceSocket, type ProviderAccess, type VoiceLine } from './voice-socket.ts';

const path = '/ws/google.ai.generativelanguage.v1beta.GenerativeService.BidiGenerateContent';

export function geminiLive(
  access: ProviderAccess,
  config: SocketVoiceConfig,
  events: SocketVoiceEvents,
  signal?: AbortSignal,
): Promise<GeminiSession> {
  const protocol = {
    url: new URL(access.baseUrl).origin.replace(/^http/, 'ws') + path,
    headers: { 'x-goog-api-key': access.key },
    setup: geminiSetup(config),
    confirms: (frame: object) => 'setupComplete' in frame,
    begin: (line: VoiceLine) => new GeminiSession(line, events),
    closeTexts: {
      1007: 'Gemini Live refused the session setup.',
      1008: 'Gemini Live refused the session: check the API key and the model.',
    },
  };
  return openVoiceSocket(access, protocol, events, signal);
}
