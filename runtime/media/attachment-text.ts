import { closeSync, readSync } from 'node:fs';
import { attempt } from '../../common/attempt.ts';
import { errorText, OstrelError } from '../../common/errors.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import { textPortion } from '../../common/portion.ts';
import type { Attachment } from '../../common/records/message.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import { openSync } from '../../machine/files/open-file.ts';
import type { Services } from '../services.ts';
import { decodeText } from '../tools/files/text-encoding.ts';
import { maxTextChars } from './documents/extract-text.ts';
import { hasExtractableText, isAudioOrVideo, isTextMime } from './facts/file-types.ts';
import { RecordingTexts } from './hearing/recording-texts.ts';
import { FileRepo } from './store/file-repo.ts';

const maxChars = 8000;
/** More is kept than is shown: a secret that the cut halves could no longer be masked. */
const keptChars = 2 * maxChars;
const scanNote = 'No text was found in it, as in a scan; media.view shows its pages.';
const noText = 'No text can be read in it.';
const maxCached = 48;
const plainHeadBytes = 64 * 1024;

/** The beginning of a file's words. */
interface KeptText {
  text: string;
  /** How many characters are known to follow. */
  left: number;
  /** There may be still more. */
  isOpen: boolean;
}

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

/** Why a file has no words. */
interface Failure {
  note: string;
  isFinal: boolean;
}

/** The words in attached files, as agents read them. */
export class AttachmentTexts implements AttachmentText {
  readonly recordings: RecordingTexts;
  readonly #cache = new Map<string, KeptText>();
  readonly #failed = new Map<string, Failure>();
  readonly #rows: FileRepo;

  constructor(private readonly services: Services) {
    this.recordings = new RecordingTexts(services);
    this.#rows = new FileRepo(services.db);
  }

  text(attachment: Attachment): AttachmentWords {
    const { fileId, mime } = attachment;
    if (isAudioOrVideo(mime)) return this.#transcript(attachment);
    if (!hasExtractableText(mime)) return {};
    const kept = this.#cache.get(fileId) ?? this.#stored(fileId) ?? this.#plainHead(attachment);
    if (kept) return kept.text ? this.#shown(kept, fileRest(this.services.files.path(fileId))) : noWords(mime);
    const failure = this.#failed.get(fileId);
    if (failure) return { note: failure.note };
    void this.#extract(fileId);
    return { pending: true };
  }

  /** Afterwards none of these is pending. */
  async prepare(attachments: readonly Attachment[]): Promise<void> {
    await Promise.allSettled(attachments.map(({ fileId }) => this.services.files.local(fileId)));
    for (const attachment of attachments) {
      const { fileId, mime } = attachment;
      if (isAudioOrVideo(mime)) await this.recordings.prepare(attachment);
      else if (hasExtractableText(mime) && !this.#cache.has(fileId) && !this.#failed.get(fileId)?.isFinal)
        await this.#extract(fileId);
    }
  }

  #transcript(recording: Attachment): AttachmentWords {
    const { text, ...words } = this.recordings.words(recording);
    const rest = (_: string, next: number) => `media.transcribe {"fileId":"${recording.fileId}","offset":${next}}`;
    return text ? this.#shown({ text, left: 0, isOpen: false }, rest) : words;
  }

  #stored(fileId: string): KeptText | undefined {
    const text = this.#rows.cachedText(fileId);
    return text === undefined ? undefined : this.#remember(fileId, text, text.length >= maxTextChars);
  }

  #plainHead({ fileId, mime, size }: Attachment): KeptText | undefined {
    if (!isTextMime(mime)) return undefined;
    const text = attempt(() => {
      const head = Buffer.alloc(plainHeadBytes);
      const file = openSync(this.services.files.path(fileId), 'r');
      try {
        return decodeText(head.subarray(0, readSync(file, head)), true);
      } finally {
        closeSync(file);
      }
    });
    return text === undefined ? undefined : this.#remember(fileId, text, size > plainHeadBytes);
  }

  async #extract(fileId: string): Promise<void> {
    try {
      const text = (await this.services.files.text(fileId)) ?? '';
      this.#remember(fileId, text, text.length >= maxTextChars);
      this.#failed.delete(fileId);
    } catch (error) {
      const [note, code] = error instanceof OstrelError ? [error.message, error.code] : [noText];
      // Its bytes may come from another PC.
      keepNewest(this.#failed.set(fileId, { note, isFinal: code !== 'not_found' }), maxCached);
      this.services.log.debug('attachment text extraction failed', { fileId, error: errorText(error) });
    }
  }

  #remember(fileId: string, whole: string, isOpen: boolean): KeptText {
    const text = firstChars(whole, keptChars);
    const kept = { text, left: whole.length - text.length, isOpen };
    keepNewest(this.#cache.set(fileId, kept), maxCached);
    return kept;
  }

  #shown({ text, left, isOpen }: KeptText, rest: RestCall): AttachmentWords {
    const whole = this.services.secrets.redact(text).replaceAll('\r\n', '\n');
    const more = (beyond: number, next: number) =>
      `${isOpen ? 'more than ' : ''}${beyond + left} characters are left: ${rest(whole, next)} goes on`;
    // An old Mac's line breaks are none to who counts lines.
    return { text: textPortion(whole, maxChars, more).replaceAll('\r', '\n').trim() };
  }
}

/** The call that gives what follows the place `next` of a text. */
type RestCall = (text: string, next: number) => string;

function fileRest(path: string): RestCall {
  return (text, next) => `files.read ${JSON.stringify({ path, fromLine: text.slice(0, next).split('\n').length })}`;
}

function noWords(mime: string): AttachmentWords {
  return { note: mime === 'application/pdf' ? scanNote : noText };
}
