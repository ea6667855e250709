import { systemId } from '../../../common/ids.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { NewLine } from '../../org/chats/lines/send-line.ts';
import type { Services } from '../../services.ts';
import type { SpeechSource } from '../../visibility/whose-voice.ts';
import { isPersonSource, sourceName } from '../../visibility/whose-voice.ts';
import { voiceLineAskers } from '../words/voice-line-askers.ts';
import type { HeldVoice } from './held-voice.ts';
import type { VoiceEvents } from './voice-engine.ts';

/**
 * What a live voice heard and said stands in the call's chat, as far as it was heard. The free voice writes its own lines.
 * `speaker`: for whom it gives its answer, when the call has given it the word for another agent.
 */
export function spokenLines(
  services: Services,
  { plan }: HeldVoice,
  speaker: () => string | undefined,
): { write: NonNullable<HeldVoice['write']>; said: VoiceEvents['said'] } {
  const { chatId: conversationId, callId: id, agentId, leg, candidate } = plan;
  const silent = { conversationId, silent: true, mentions: [] };
  const post = (line: Omit<NewLine, 'conversationId'>) =>
    guarded(services.log, 'call voice line not stored', () => services.chats.send({ ...silent, ...line }).id, { id });
  return {
    write(text) {
      if (!isPersonSource(leg.source))
        return post({
          authorId: systemId,
          body: text,
          deliver: false,
          meta: { call: { id, ...outsider(leg.source) } },
        });
      const call = { id, participant: `device:${leg.key}`, name: leg.name, voice: 'realtime' } as const;
      return post({
        authorId: services.pcs.person(),
        body: text,
        speech: { source: 'endpoint', live: true },
        meta: { call },
      });
    },
    said(text, { by = speaker() ?? agentId, heardChars = text.length, unasked }) {
      const body = heardText(text, heardChars);
      if (!body || unasked) return;
      const name = services.agents.get(by)?.name ?? 'Agent';
      const call = { id, participant: `agent:${by}`, name, spoken: true, voice: 'realtime' } as const;
      const meta = {
        via: 'voice',
        model: candidate.offer.model,
        call,
        ...voiceLineAskers(services, plan, body),
      } as const;
      post({ authorId: by, body, meta });
    },
  };
}

/** The person spoke over the rest. */
export function heardText(text: string, heardChars = text.length): string {
  const heard = text.slice(0, heardChars).trim();
  if (!heard || heardChars >= text.trim().length) return heard;
  return `${heard}${/[.!?]$/.test(heard) ? ' ' : ''}…`;
}

function outsider(source: SpeechSource) {
  return { participant: source, name: sourceName(source), voice: 'realtime' } as const;
}
