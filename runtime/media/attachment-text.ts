import { closeSync, readSync } from 'node:fs';
import { attempt } from '../../common/attempt.ts';
import { errorText } from '../../common/errors.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import type { Attachment } from '../../common/records/message.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import { openSync } from '../../machine/files/open-file.ts';
import type { Services } from '../services.ts';
import { decodeText } from '../tools/files/text-encoding.ts';
import { hasExtractableText, isAudioOrVideo, isTextMime } from './facts/file-types.ts';
import { RecordingTexts } from './hearing/recording-texts.ts';
import { FileRepo } from './store/file-repo.ts';

const maxChars = 8000;
/** More is kept than is shown: a secret that the cut halves could no longer be masked. */
const keptChars = 2 * maxChars;
const scanNote = 'No text was found in it, as in a scan; media.view shows its pages.';
const maxCached = 48;
const plainHeadBytes = 64 * 1024;

export interface AttachmentWords {
  text?: string;
  /** The text is still being made. */
  pending?: boolean;
  /** Why there is none. */
  note?: string;
}

export interface AttachmentText {
  /** Never waits. */
  text(attachment: Attachment): AttachmentWords;
}

/** The words in attached files, as agents read them. */
export class AttachmentTexts implements AttachmentText {
  readonly recordings: RecordingTexts;
  readonly #cache = new Map<string, string>();
  readonly #rows: FileRepo;

  constructor(private readonly services: Services) {
    this.recordings = new RecordingTexts(services);
    this.#rows = new FileRepo(services.db);
  }

  text(attachment: Attachment): AttachmentWords {
    const { fileId, mime } = attachment;
    if (isAudioOrVideo(mime)) return this.#transcript(attachment);
    if (!hasExtractableText(mime)) return {};
    const text = this.#cache.get(fileId) ?? this.#rows.cachedText(fileId) ?? this.#plainHead(fileId, mime);
    if (text === '' && mime === 'application/pdf') return { note: scanNote };
    if (text !== undefined) return { text: this.#shown(this.#remember(fileId, text)) };
    void this.#extract(fileId);
    return { pending: true };
  }

  /** Afterwards none of these is pending. */
  async prepare(attachments: readonly Attachment[]): Promise<void> {
    await Promise.allSettled(attachments.map(({ fileId }) => this.services.files.local(fileId)));
    for (const attachment of attachments) {
      const { fileId, mime } = attachment;
      if (isAudioOrVideo(mime)) await this.recordings.prepare(attachment);
      else if (hasExtractableText(mime) && !this.#cache.has(fileId)) await this.#extract(fileId);
    }
  }

  #transcript(recording: Attachment): AttachmentWords {
    const words = this.recordings.words(recording);
    return words.text ? { text: this.#shown(words.text, 'media.transcribe returns the whole transcript') } : words;
  }

  #plainHead(fileId: string, mime: string): string | undefined {
    if (!isTextMime(mime)) return undefined;
    return attempt(() => {
      const head = Buffer.alloc(plainHeadBytes);
      const file = openSync(this.services.files.path(fileId), 'r');
      try {
        return decodeText(head.subarray(0, readSync(file, head)), true);
      } finally {
        closeSync(file);
      }
    });
  }

  async #extract(fileId: string): Promise<void> {
    const text = await this.services.files.text(fileId, keptChars).catch((error) => {
      this.services.log.debug('attachment text extraction failed', { fileId, error: errorText(error) });
      return undefined;
    });
    this.#remember(fileId, text ?? '');
  }

  #remember(fileId: string, text: string): string {
    const kept = firstChars(text, keptChars);
    keepNewest(this.#cache.set(fileId, kept), maxCached);
    return kept;
  }

  #shown(text: string, note?: string): string | undefined {
    return cutAttachmentText(this.services.secrets.redact(text), note) || undefined;
  }
}

function cutAttachmentText(given: string, note?: string): string {
  const text = given.replace(/\r\n?/g, '\n').trim();
  return text.length > maxChars ? `${firstChars(text, maxChars)}… (truncated${note ? `; ${note}` : ''})` : text;
}
