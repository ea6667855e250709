import { voiceFor } from '../../../../common/models/realtime-voices.ts';
import type { VoiceConfig } from '../../voices/voice-engine.ts';

/** What the two doors to the same live voice have of their own: the one for ChatGPT plans, and the one for API keys. */
export interface LiveDialect {
  model: string;
  voice(name?: string): string;
  body(offer: string, config: VoiceConfig): object;
  /** Something to know. */
  background(text: string, request?: string): object;
  /** Something to say, best to the last request for help. */
  speakable(text: string, request?: string): object;
  rules(text: string): object;
}

const inputText = (text: string) => [{ type: 'input_text', text }];

export const planDialect: LiveDialect = {
  model: 'gpt-live-1.1-codex',
  voice: (name) => voiceFor('openai', name, ['cove'], 'cove'),
  body: (sdp, config) => ({
    sdp,
    session: {
      ...liveSession(planDialect, config),
      initial_items: [{ type: 'message', role: 'developer', content: inputText(config.instructions) }],
    },
  }),
  background: (text) => ({ type: 'session.context.append', content: inputText(text) }),
  speakable: (text, request) =>
    request
      ? {
          type: 'delegation.context.append',
          delegation_item_id: request,
          channel: 'speakable',
          content: inputText(text),
        }
      : { type: 'session.context.append', channel: 'speakable', content: inputText(text) },
  rules: (text) => planDialect.background(text),
};

export const keyDialect: LiveDialect = {
  model: 'gpt-live-1.1',
  voice: (name) => voiceFor('openai', name, [], 'marin'),
  body: (sdp, config) => ({ session: liveSession(keyDialect, config), transport: { type: 'webrtc', sdp } }),
  background: (content, request) => ({ type: 'session.thinking.append', delegation_id: request ?? null, content }),
  speakable: (content, request) => ({ type: 'session.commentary.append', delegation_id: request ?? null, content }),
  rules: (content) => ({ type: 'session.instructions.append', delegation_id: null, content }),
};

function liveSession(dialect: LiveDialect, { voice, instructions }: VoiceConfig): object {
  return {
    model: dialect.model,
    instructions,
    audio: { output: { voice: dialect.voice(voice) } },
    delegation: { type: 'client' },
  };
}
