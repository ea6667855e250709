import { isPersonTextLine } from '../../../common/chats/line-rules.ts';
import { heldStatus } from '../../../common/org/line-waits.ts';
import { textPortion } from '../../../common/portion.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { isPersonSource } from '../../visibility/whose-voice.ts';
import type { AttachedVoice } from '../hub/attached-voice.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { isForNearby } from '../words/nearby-words.ts';
import type { HeldVoice } from './held-voice.ts';
import { spokenLines } from './spoken-lines.ts';
import type { VoiceEvents } from './voice-engine.ts';
import { shownVoice } from './voice-plan.ts';

const typedChars = 2000;

/** From now on an open voice belongs to its call: what it hears and says goes there, into the chat and to `listener`. */
export function joinCall(services: Services, call: LiveCall, voice: HeldVoice, listener?: Partial<VoiceEvents>): void {
  const { key, leg, candidate } = voice.plan;
  const { live } = services.calls;
  // The free voice writes its own lines, and reads the chat.
  const isLive = voice.transport !== 'device-speech';
  if (isLive) {
    const { write, said } = spokenLines(services, voice, () => events.answering);
    voice.write = write;
    voice.listeners.push({ said });
  }
  if (isLive && isPersonSource(leg.source)) voice.listeners.push({ closed: tellTyped(services, voice) });
  if (listener) voice.listeners.push(listener);
  const events: AttachedVoice = live.hub.attachVoice(call, voice, shownVoice(candidate), leg.source, key);
  voice.listeners.push(events);
  // Somebody came in, or the work was stopped, while it opened.
  if (isLive) voice.redirect(live.rules(call, key));
}

/** The voice reads what people type meanwhile, what they say to other devices, and why an agent cannot answer. */
function tellTyped(services: Services, voice: HeldVoice): () => void {
  const { bus, secrets, people, pcs } = services;
  const told = new Set<string>();
  const take = (line: Message) => {
    const { id, conversationId, authorId, state, silent, body, meta } = line;
    // The voice may have promised what no model can do now.
    if (conversationId === voice.plan.chatId && meta.status?.type === heldStatus && !told.has(id)) {
      told.add(id);
      voice.tell(body);
    }
    const isWhole = isPersonTextLine(line) && state === 'final' && body.trim() !== '';
    const isSaid = meta.call?.id === voice.plan.callId && meta.call.voice === undefined;
    const isTyped = !silent && !meta.call;
    if (!isWhole || !(isTyped || isSaid) || conversationId !== voice.plan.chatId || told.has(id)) return;
    told.add(id);
    if (isForNearby(services, line)) return;
    const text = textPortion(secrets.redact(body), typedChars, (left) => `${left} more characters – in the chat`);
    const isOwners = authorId === pcs.person();
    const by = isOwners ? '' : ` by ${people.nameOf(authorId) ?? 'somebody else'}`;
    // The agents answer it by their own work, which the voice then tells.
    if (isSaid) voice.inform(`(said in the call${by}, where I do not hear it) ${text}`);
    else if (isOwners) voice.typed(`(typed in the chat) ${text}`);
    else voice.inform(`(typed in the chat${by}) ${text}`);
  };
  const stops = [bus.on('message.created', take), bus.on('message.updated', take)];
  return () => {
    for (const stop of stops) stop();
  };
}
