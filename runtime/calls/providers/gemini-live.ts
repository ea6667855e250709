import { accountHeaders } from '../../models/http/account-headers.ts';
import { SpokenAnswers } from '../voices/spoken-answers.ts';
import type { VoiceConfig, VoiceEvents } from '../voices/voice-engine.ts';
import { GeminiSession } from './gemini-session.ts';
import { geminiSetup } from './gemini-setup.ts';
import { openVoiceSocket, type ProviderAccess, type VoiceLine } from './voice-socket.ts';

const path = '/ws/google.ai.generativelanguage.v1beta.GenerativeService.BidiGenerateContent';

export function geminiLive(
  access: ProviderAccess,
  config: VoiceConfig,
  events: VoiceEvents,
  signal?: AbortSignal,
): Promise<GeminiSession> {
  const answers = new SpokenAnswers(access.services.clock, events, access.play);
  const protocol = {
    url: new URL(access.baseUrl).origin.replace(/^http/, 'ws') + path,
    headers: accountHeaders(access.key, 'x-goog-api-key'),
    setup: geminiSetup(access.model, config),
    confirms: (frame: object) => 'setupComplete' in frame,
    begin: (line: VoiceLine) => new GeminiSession(line, events, answers),
    closeTexts: {
      1007: 'Gemini Live refused the session setup.',
      1008: 'Gemini Live refused the session: check the API key and the model.',
    },
  };
  return openVoiceSocket(access, protocol, events, signal);
}
