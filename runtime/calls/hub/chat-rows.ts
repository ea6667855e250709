import { isCallRecord } from '../../../common/chats/call-lines.ts';
import { humanId } from '../../../common/ids.ts';
import { isInOwnWords, type Message } from '../../../common/records/message.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import type { SpeechSource } from '../../visibility/whose-voice.ts';
import { wordsFor } from '../../visibility/whose-words.ts';
import { voiceChatNote } from '../words/talker/talker-notes.ts';
import type { CallHub, OtherPerson } from './call-hub.ts';
import { type LiveCall, mainVoice, type NewLine } from './live-call.ts';

const toSayChars = 600;

/** Takes what is written in a call's chat into the call. A row comes once more with each change to it. */
export class ChatRows {
  readonly #seen = new WeakMap<LiveCall, Set<string>>();

  constructor(
    private readonly hub: CallHub,
    /** A member of the company, if it is one. */
    private readonly nameOfPerson: (id: string) => string | undefined,
    private readonly ownId: () => string = () => humanId,
  ) {}

  take(row: Message): void {
    const call = this.hub.ofChat(row.conversationId);
    if (!call) return;
    if (isCallRecord(row)) {
      if (row.meta.call?.id === call.id && row.meta.call.endedAt === undefined) this.hub.follow(call);
      return;
    }
    if (row.kind !== 'text' || row.state !== 'final' || !row.body.trim()) return;
    if (row.authorKind === 'human') this.#takePersons(call, row);
    else if (row.authorKind === 'agent') this.#takeAgents(call, row);
  }

  /** What was said while another PC held the call. */
  readAgain(call: LiveCall, rows: readonly Message[]): void {
    for (const row of rows) {
      const line = row.kind === 'text' && row.state === 'final' && row.body.trim() && this.#earlier(call, row);
      if (line && this.#isNew(call, row.id)) call.addLine({ ...line, messageId: row.id, at: row.createdAt });
    }
  }

  #earlier(call: LiveCall, row: Message): NewLine | undefined {
    const { authorId, authorKind, body, silent, meta } = row;
    const text = body.trim();
    if (authorKind === 'agent') {
      if (meta.call ? meta.call.id !== call.id : silent) return undefined;
      const line = this.hub.agentLine(meta.call?.voice ? 'voice' : 'agent', authorId, text);
      const isUnheard = meta.call?.unheard || (meta.call?.voice === 'talker' && !meta.call.spoken);
      return isUnheard ? { ...line, heard: '' } : line;
    }
    if (meta.call?.id !== call.id) return undefined;
    const source = sourceOf(meta.call.participant);
    if (source !== 'person-mic') return this.hub.heardLine(call, text, source);
    // The app had its devices read it out.
    if (authorKind === 'system') return undefined;
    const other = this.#otherPerson(row);
    return other ? this.hub.othersLine(text, other) : this.hub.heardLine(call, text, source);
  }

  #takePersons(call: LiveCall, row: Message): void {
    const { id, authorId, body, meta } = row;
    const other = this.#otherPerson(row);
    if (!meta.call) {
      if (!this.#isNew(call, id) || !isInOwnWords(row)) return;
      if (this.hub.wrote(call, body, { whose: wordsFor(other ? [authorId] : []), name: other?.name })) return;
      // What else others write may be about anything.
      if (call.state.stop && !other) this.hub.parts.resume?.(call, 'typed', body);
      return;
    }
    if (meta.call.id !== call.id || (!other && this.#isToldByVoice(call, row))) return;
    if (this.#isNew(call, id)) this.hub.heard(call, body.trim(), 'person-mic', { by: other, messageId: id });
  }

  /** Who wrote or said it, unless that is the owner. */
  #otherPerson({ authorId, meta }: Message): OtherPerson | undefined {
    if (authorId === this.ownId()) return undefined;
    const known = this.nameOfPerson(authorId);
    return { name: known ?? meta.call?.name ?? authorId, ...(known && { personId: authorId }) };
  }

  /** The free voice tells of all that the owner says in the call, on whichever device; a live one of what it hears itself. */
  #isToldByVoice(call: LiveCall, row: Message): boolean {
    const voice = call.ear === undefined ? undefined : call.voices.get(call.ear);
    const isLiveHere = row.meta.call?.voice === 'realtime' && !cameFromElsewhere(row);
    return voice !== undefined && (isLiveHere || voice.transport === 'device-speech');
  }

  #takeAgents(call: LiveCall, row: Message): void {
    const { id, authorId, body, silent, meta } = row;
    if (meta.call?.voice) {
      const isLive = meta.call.voice === 'realtime';
      // The free voice tells by itself when a device has read a line, a live one what it says itself.
      const tells = call.ear !== undefined && !(isLive && cameFromElsewhere(row));
      if (tells || meta.call.id !== call.id || !(isLive || meta.call.spoken)) return;
      if (this.#isNew(call, id)) this.hub.addVoiceLine(call, authorId, body.trim());
    } else if (this.#isNew(call, id)) {
      if (silent) this.#wroteQuietly(call, authorId, body.trim());
      else this.#wrote(call, authorId, body.trim());
    }
  }

  /** A list, say. The voice was promised to hear what its agent brings, and the free one learns it otherwise. */
  #wroteQuietly(call: LiveCall, agentId: string, text: string): void {
    const { role, name } = call.agent(agentId) ?? {};
    const voice = call.voices.get(agentId) ?? call.voices.get(mainVoice);
    if (role !== 'in' || voice?.transport === 'device-speech') return;
    voice?.inform(`${name} wrote this in the chat for the person to read, not for me to read out: ${shortened(text)}`);
  }

  #wrote(call: LiveCall, agentId: string, text: string): void {
    const voice = call.voices.get(agentId) ?? call.voices.get(mainVoice);
    // Voices over a socket wrap what they are told themselves.
    const isLine = voice?.transport === 'webrtc';
    const toSay = isLine ? voiceChatNote(call.agent(agentId)?.name ?? 'A colleague', shortened(text)) : text;
    this.hub.agentWrote(call, agentId, text, toSay);
  }

  #isNew(call: LiveCall, id: string): boolean {
    const seen = this.#seen.get(call) ?? new Set();
    this.#seen.set(call, seen);
    const isNew = !seen.has(id);
    seen.add(id);
    return isNew;
  }
}

function shortened(text: string): string {
  return text.length > toSayChars ? `${firstChars(text, toSayChars)}… more in the chat` : text;
}

/** Callers and apps at the Audio Port stand under their source. */
function sourceOf(participant = ''): SpeechSource {
  return /^(caller|app):/.test(participant) ? (participant as SpeechSource) : 'person-mic';
}
