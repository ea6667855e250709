import { asObject } from '../../../../common/json.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import type { HeldRecording } from '../../data/files/held-recording.ts';
import { Outbox } from '../../data/storage/outbox.ts';
import type { OutboxDelivery, Outcome } from '../../data/storage/outbox-delivery.ts';
import { idbKv, type KeyValueStore } from '../../foundation/storage/idb-kv.ts';
import { isOpenTake } from './take-journal.ts';

interface StoredRecording extends HeldRecording {
  at: number;
  /** The chat whose composer shows it. */
  owner?: string;
  /** Until this take has landed, the next visit hears it again instead. */
  take?: string;
  /** The line that takes it along, and sends it. */
  line?: string;
  blob: Blob;
}

export type Held = Omit<StoredRecording, 'blob'>;

type UploadHeld = (recording: Blob, name: string, owner?: string) => Promise<Attachment>;

/** Recordings that the runtime does not have yet. They outlive the page. */
export class RecordingOutbox {
  readonly #outbox: Outbox<StoredRecording>;
  readonly #delivery: OutboxDelivery<StoredRecording>;
  readonly #urls = new Map<string, string>();
  #holds = 0;
  #send?: { upload: UploadHeld; uploaded(held: Held, file: Attachment): unknown };

  constructor(store: KeyValueStore | null = idbKv) {
    this.#outbox = new Outbox<StoredRecording>(
      { prefix: 'dictation:', key: ({ key }) => key, at: ({ at }) => at, valid: isRecording, large: true },
      store,
    );
    this.#delivery = this.#outbox.delivery((recording) => this.#deliver(recording), {
      list: async () => (this.#send ? this.#shown() : []),
    });
  }

  async hold(blob: Blob, name: string, owner?: string, take?: string): Promise<Held> {
    const at = Date.now();
    const random = Math.random().toString(36).slice(2, 6).padEnd(4, '0');
    const key = `${at.toString(36)}-${(++this.#holds).toString(36)}${random}`;
    const recording = { key, name, size: blob.size, at, owner, take, blob };
    await this.#outbox.put(recording);
    return facts(recording);
  }

  /** Call it when the browser's storage may have got room. */
  writeAgain(): Promise<void> {
    return this.#outbox.writeAgain();
  }

  async get(key: string): Promise<Blob | undefined> {
    return (await this.#outbox.get(key))?.blob;
  }

  /** Fails where the store gives no answer: only a store that was read tells that a recording is gone. */
  async read(key: string): Promise<Blob | undefined> {
    const held = await this.get(key);
    if (held) return held;
    const { prefix } = this.#outbox.kind;
    const stored = await this.#outbox.run(async (store) => ({ recording: await store.get(prefix + key) }));
    if (!stored) throw new Error("The recording could not be read from this browser's storage. Send it again.");
    return isRecording(stored.recording) ? stored.recording.blob : undefined;
  }

  /** From now on the line sends it, and nobody else. */
  async giveToLine(key: string, line: string): Promise<void> {
    const recording = await this.#outbox.get(key);
    if (recording) await this.#outbox.put({ ...recording, line, at: Date.now() });
  }

  /** The line was refused: back to the composer, or to none when its chat is gone. */
  async takeBack(key: string, isChatGone = false): Promise<void> {
    const recording = await this.#outbox.get(key);
    if (!recording) return;
    const owner = isChatGone ? undefined : recording.owner;
    await this.#outbox.put({ ...recording, owner, line: undefined, at: Date.now() });
  }

  /** Those that no line takes along, oldest first. */
  async list(): Promise<Held[]> {
    return (await this.#shown()).map(facts);
  }

  /** An address to play it from. */
  async url(key: string): Promise<string | undefined> {
    const known = this.#urls.get(key);
    if (known) return known;
    const blob = await this.get(key);
    const url = blob && URL.createObjectURL(blob);
    if (url) this.#urls.set(key, url);
    return url;
  }

  /** The take is heard again. */
  async dropTake(take: string): Promise<void> {
    for (const recording of await this.#outbox.list()) if (recording.take === take) await this.drop(recording.key);
  }

  async drop(key: string): Promise<void> {
    this.#forgetUrl(key);
    await this.#outbox.remove(key);
  }

  /** Uploads what waits, now and whenever the link opens. */
  async flush(upload: UploadHeld, uploaded: (held: Held, file: Attachment) => unknown): Promise<void> {
    if (!this.#send) this.#delivery.start();
    this.#send = { upload, uploaded };
    await this.#delivery.run();
  }

  async #deliver(recording: StoredRecording): Promise<Outcome> {
    const file = await this.#send?.upload(recording.blob, recording.name, recording.owner).catch(() => undefined);
    if (!file) return 'waiting';
    const now = await this.#outbox.get(recording.key);
    // Dropped, or sent with a line, while it was on its way.
    if (!now || now.line) return 'sent';
    this.#forgetUrl(recording.key);
    await this.#send?.uploaded(facts(recording), file);
    return 'sent';
  }

  async #shown(): Promise<StoredRecording[]> {
    const shown: StoredRecording[] = [];
    for (const recording of await this.#outbox.list()) {
      const { line, take } = recording;
      if (!line && !(take && (await isOpenTake(take)))) shown.push(recording);
    }
    return shown;
  }

  #forgetUrl(key: string): void {
    const url = this.#urls.get(key);
    if (url) URL.revokeObjectURL(url);
    this.#urls.delete(key);
  }
}

function facts({ blob, ...held }: StoredRecording): Held {
  return { ...held, mime: blob.type || 'audio/wav' };
}

function isRecording(value: unknown): value is StoredRecording {
  const { key, name, at, blob } = asObject(value);
  return (
    typeof key === 'string' &&
    typeof name === 'string' &&
    typeof at === 'number' &&
    blob instanceof Blob &&
    blob.size > 0
  );
}
