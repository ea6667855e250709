import { isLineOfDraft } from '../../common/chats/draft-line.ts';
import { draftMark } from '../../common/chats/draft-mark.ts';
import { maxAttachments } from '../../common/chats/line-limits.ts';
import { asText } from '../../common/json.ts';
import type { Sent } from '../../common/methods/methods.ts';
import type { Attachment } from '../../common/records/message.ts';
import { wavHeadBytes } from '../../common/sound/wav.ts';
import type { World } from './browser.ts';

export const chats = ['1.1.1', '1.1.2'] as const;

const sampleRate = 16_000;
const voice = Float32Array.from({ length: sampleRate }, (_, at) => 0.5 * Math.sin(at));

/** A second of speech that can be told from any other. */
export function spokenSecond(number: number): Float32Array {
  return voice.with(0, number / 32_767);
}

export function secondsIn(wav: Uint8Array): number[] {
  const view = new DataView(wav.buffer, wav.byteOffset, wav.byteLength);
  const seconds: number[] = [];
  for (let at = wavHeadBytes; at < wav.length; at += 2 * sampleRate) seconds.push(view.getInt16(at, true));
  return seconds;
}

interface Draft {
  id?: string;
  text: string;
  attachments: Attachment[];
}

interface StoredLine extends Draft {
  id: string;
  conversationId: string;
  seq: number;
  createdAt: number;
}

/** Knows recordings by their content, as the real one does, and writes "s7." for the seventh second. */
export class StandInRuntime {
  up = true;
  hearing: 'works' | 'refuses' | 'is slow' = 'works';
  readonly lines = new Map<string, StoredLine>();
  readonly files = new Map<string, number[]>();
  /** Every recording that was transcribed, as often as it was. */
  readonly paid: string[] = [];
  tell: (event: string, data: object) => void = () => {};
  readonly #drafts = new Map<string, Draft>();
  readonly #hearings = new Map<string, Promise<string>>();

  constructor(private readonly world: World) {}

  async answer(method: string, params: unknown): Promise<unknown> {
    if (method === 'files.upload') return this.#upload(params as Sent<'files.upload'>);
    if (method === 'voice.transcribe') return { text: await this.#transcribe(params as Sent<'voice.transcribe'>) };
    if (method === 'messages.send') return this.#send(params as Sent<'messages.send'>);
    if (method === 'ui.saveDraft') return this.#saveDraft(params as Sent<'ui.saveDraft'>);
    if (method === 'ui.state') {
      const drafts = [...this.#drafts];
      return {
        drafts: Object.fromEntries(drafts.map(([id, { text }]) => [id, text])),
        draftFiles: Object.fromEntries(drafts.map(([id, { attachments }]) => [id, attachments])),
        draftIds: Object.fromEntries(drafts.map(([chat, { id }]) => [chat, id])),
      };
    }
    if (method === 'session.info') return { kind: 'device', allowedMethods };
    if (method === 'settings.get') return { onboarding: { step: 'done' }, profile: {} };
    if (method === 'chats.list')
      return chats.map((id) => ({ id, members: [], updatedAt: 0, last: this.#linesOf(id).at(-1) }));
    if (method === 'messages.list') return this.#linesOf((params as Sent<'messages.list'>).conversationId);
    return [];
  }

  draftOf(chatId: string): string {
    return this.#drafts.get(chatId)?.text ?? '';
  }

  #upload({ name, mime, dataBase64 }: Sent<'files.upload'>) {
    const bytes = Buffer.from(asText(dataBase64), 'base64');
    const seconds = secondsIn(bytes);
    const id = `file ${seconds.join(' ')}`;
    this.files.set(id, seconds);
    return { id, name, mime, size: bytes.length, createdAt: 0 };
  }

  #transcribe({ fileId }: Sent<'voice.transcribe'>): Promise<string> {
    const hearing = this.#hearings.get(fileId) ?? this.#hear(fileId);
    this.#hearings.set(fileId, hearing);
    return hearing;
  }

  #hear(fileId: string): Promise<string> {
    const { hearing, world } = this;
    return new Promise((resolve, reject) => {
      world.later(world.random() * (hearing === 'is slow' ? 40_000 : 3000), () => {
        if (hearing === 'refuses') {
          this.#hearings.delete(fileId);
          reject({ code: 'unavailable', message: 'No model.' });
        } else {
          this.paid.push(fileId);
          resolve((this.files.get(fileId) ?? []).map((second) => `s${second}.`).join(' '));
        }
      });
    });
  }

  #send({ clientId, conversationId, body, attachments = [] }: Sent<'messages.send'>) {
    const id = asText(clientId);
    const known = this.lines.get(id);
    if (known) return messageOf(known);
    const text = asText(body);
    const files = attachments as Attachment[];
    const line = { id, conversationId, text, attachments: files, seq: this.lines.size + 1, createdAt: this.world.now };
    this.lines.set(id, line);
    this.tell('message.created', messageOf(line));
    const draft = this.#drafts.get(conversationId);
    if (draft?.id && isLineOfDraft(id, draft.id) && text.startsWith(draft.text.trim()) && files.length === 0) {
      this.#drafts.delete(conversationId);
      this.tell('draft.replaced', { conversationId });
    }
    return messageOf(line);
  }

  #linesOf(chatId: string) {
    return [...this.lines.values()].filter(({ conversationId }) => conversationId === chatId).map(messageOf);
  }

  #saveDraft({ conversationId, text: typed, attachments, before, draftId }: Sent<'ui.saveDraft'>) {
    const text = asText(typed);
    const draft = {
      id: draftId ?? undefined,
      text,
      attachments: ((attachments ?? []) as Attachment[]).slice(0, maxAttachments),
    };
    const stored = this.#drafts.get(conversationId);
    if (stored && before && !before.includes(draftMark(stored))) throw { code: 'conflict', message: 'Another line.' };
    if (text || draft.attachments.length > 0) this.#drafts.set(conversationId, draft);
    else this.#drafts.delete(conversationId);
    if ((stored?.text ?? '') !== text) this.tell('draft.replaced', { conversationId });
    return { ok: true };
  }
}

function messageOf({ text, ...line }: StoredLine) {
  const author = { authorId: 'human', authorKind: 'human', kind: 'text', mentions: [], state: 'done', meta: {} };
  return { ...line, ...author, body: text };
}

const allowedMethods = ['voice.transcribe', 'files.upload', 'ui.saveDraft', 'chats.list', 'messages.send'];
