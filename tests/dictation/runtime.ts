import { draftMark } from '../../common/chats/draft-mark.ts';
import type { Attachment } from '../../common/records/message.ts';
import type { World } from './browser.ts';

export const chats = ['1.1.1', '1.1.2'];
const bytesPerSecond = 32_000;
const mark = 12_345;

/** A second of a loud voice that can be told from any other. */
export function spokenSecond(number: number): Float32Array {
  const samples = base.slice();
  samples[0] = mark / 32_767;
  samples[1] = number / 32_767;
  return samples;
}
const base = Float32Array.from({ length: 16_000 }, (_, at) => 0.5 * Math.sin(at));

export function secondsIn(wav: Uint8Array): number[] {
  const view = new DataView(wav.buffer, wav.byteOffset, wav.byteLength);
  const seconds: number[] = [];
  for (let at = 44; at + 4 <= wav.length; at += bytesPerSecond) {
    if (view.getInt16(at, true) !== mark) throw new Error('not a whole second');
    seconds.push(view.getInt16(at + 2, true));
  }
  return seconds;
}

interface Line {
  id: string;
  body: string;
  attachments: Attachment[];
  conversationId: string;
}

export class FakeRuntime {
  up = true;
  /** What becomes of transcriptions. */
  hearing: 'works' | 'refuses' | 'is slow' = 'works';
  readonly lines = new Map<string, Line>();
  readonly files = new Map<string, number[]>();
  readonly drafts = new Map<string, { text: string; attachments: Attachment[] }>();
  readonly paid = new Map<string, number>();
  readonly #texts = new Map<string, string>();
  readonly #hearings = new Map<string, Promise<string>>();
  readonly #uploads = new Map<string, string[]>();
  onReplaced: (conversationId: string) => void = () => {};

  constructor(private readonly world: World) {}

  async answer(method: string, params: any): Promise<unknown> {
    const run = (this as any)[method];
    if (typeof run === 'function') return run.call(this, params);
    if (method === 'ui.state') {
      const drafts = Object.fromEntries([...this.drafts].map(([id, { text }]) => [id, text]));
      const draftFiles = Object.fromEntries([...this.drafts].map(([id, { attachments }]) => [id, attachments]));
      return { drafts, draftFiles };
    }
    if (method === 'session.info') return { kind: 'device', allowedMethods };
    if (method === 'settings.get') return { onboarding: { step: 'done' }, profile: {}, preferences: {}, voice: {} };
    if (method === 'chats.list') return chats.map((id) => ({ id, members: [], updatedAt: 0, createdAt: 0 }));
    if (method === 'messages.list') return [];
    return [];
  }

  'files.upload'({ name, mime, dataBase64 }: any) {
    return this.#file(Buffer.from(dataBase64, 'base64'), name, mime);
  }

  'files.uploadChunk'({ uploadId, name, mime, dataBase64, final }: any) {
    const parts = this.#uploads.get(uploadId) ?? [];
    this.#uploads.set(uploadId, [...parts, dataBase64]);
    if (!final) return {};
    const whole = Buffer.concat([...parts, dataBase64].map((part) => Buffer.from(part, 'base64')));
    return { file: this.#file(whole, name, mime) };
  }

  #file(bytes: Uint8Array, name: string, mime: string) {
    const seconds = secondsIn(bytes);
    const id = `file-${seconds.join('.')}`;
    this.files.set(id, seconds);
    return { id, name, mime, size: bytes.length, createdAt: 0 };
  }

  async 'voice.transcribe'({ fileId }: any) {
    const text = this.#texts.get(fileId);
    if (text) return { text };
    const hearing = this.#hearings.get(fileId) ?? this.#hear(fileId);
    this.#hearings.set(fileId, hearing);
    return { text: await hearing };
  }

  #hear(fileId: string): Promise<string> {
    const mode = this.hearing;
    const ms = this.world.random() * (mode === 'is slow' ? 40_000 : 3000);
    return new Promise((resolve, reject) => {
      this.world.later(ms, () => {
        this.#hearings.delete(fileId);
        if (mode === 'refuses') return reject({ code: 'unavailable', message: 'No model.' });
        const text = (this.files.get(fileId) ?? []).map((second) => `s${second}.`).join(' ');
        this.paid.set(fileId, (this.paid.get(fileId) ?? 0) + 1);
        this.#texts.set(fileId, text);
        resolve(text);
      });
    });
  }

  'messages.send'({ clientId, conversationId, body, attachments = [] }: any) {
    const line = this.lines.get(clientId) ?? { id: clientId, conversationId, body, attachments };
    this.lines.set(clientId, line);
    const facts = { authorId: 'human', authorKind: 'human', kind: 'text', mentions: [], state: 'done', meta: {} };
    return { ...line, ...facts, seq: this.lines.size, createdAt: this.world.now };
  }

  'ui.saveDraft'({ conversationId, text, attachments = [], before }: any) {
    const stored = this.drafts.get(conversationId);
    if (stored && before && !before.includes(draftMark(stored)))
      throw { code: 'conflict', message: 'Another device keeps an unsent line in this chat.' };
    if (text || attachments.length > 0) this.drafts.set(conversationId, { text, attachments });
    else this.drafts.delete(conversationId);
    if (stored && (text === '' || !text.startsWith(stored.text))) this.onReplaced(conversationId);
    return { ok: true };
  }
}

const allowedMethods = [
  'voice.transcribe',
  'files.upload',
  'ui.saveDraft',
  'chats.list',
  'messages.send',
  'messages.list',
];
