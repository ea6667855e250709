import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { errorText } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { Attachment } from '../../../common/records/message.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import type { Services } from '../../services.ts';
import type { AttachmentWords } from '../attachment-text.ts';
import { hostDecodesAudio } from '../audio/audio-kind.ts';
import { hearingCheck } from '../audio/hearing-check.ts';
import { MediaRepo } from '../media-repo.ts';
import { hearingRetryable, worded } from './hearing-errors.ts';
import { maxUploadBytes, uploadExtension } from './http/upload-format.ts';
import { transcriptText } from './stored-transcript.ts';

const maxRemembered = 48;

interface Failure {
  note: string;
  tries: number;
  /** Before this time the recording is not heard again. */
  until: number;
}

/** What agents read in place of an attached recording: its transcript, or why there is none. */
export class RecordingTexts {
  readonly #hearings = new SharedWork<void>();
  readonly #failed = new Map<string, Failure>();

  constructor(private readonly services: Services) {}

  /** Never waits. The text is the whole transcript. */
  words(recording: Attachment): AttachmentWords {
    const known = this.#known(recording);
    if (!known) void this.#hear(recording.fileId);
    return known ?? { pending: true };
  }

  async prepare(recording: Attachment): Promise<void> {
    if (this.words(recording).pending) await this.#hear(recording.fileId);
  }

  rememberFailure(fileId: string, error: unknown): void {
    const tries = (this.#failed.get(fileId)?.tries ?? 0) + 1;
    const waitMs = hearingRetryable(error) ? backoffDelay(tries, backoffTable.work) : Number.POSITIVE_INFINITY;
    const failure = { note: failureNote(error), tries, until: this.services.clock.now() + waitMs };
    keepNewest(this.#failed.set(fileId, failure), maxRemembered);
  }

  /** Nothing when the recording is yet to be heard. */
  #known(recording: Attachment): AttachmentWords | undefined {
    const { chats, db, clock, stt } = this.services;
    const { fileId } = recording;
    if (chats.messageStore.hasDictationOf(fileId)) return { note: 'dictation – its words are the message text' };
    const text = transcriptText(db, fileId);
    if (text) return { text };
    if (this.#hearings.has(fileId)) return { pending: true };
    const failure = this.#failed.get(fileId);
    if (failure && failure.until > clock.now()) return { note: failure.note };
    const reason = whyUnheard(this.services, recording) ?? reasonOfState[stt.state()];
    return reason ? { note: noTranscript(reason) } : undefined;
  }

  #hear(fileId: string): Promise<void> {
    return this.#hearings.run(fileId, async () => {
      try {
        await this.services.stt.hearFile(fileId, { purpose: 'file', unasked: true });
        this.#failed.delete(fileId);
      } catch (error) {
        this.rememberFailure(fileId, error);
        this.services.log.debug('attachment transcription failed', { fileId, error: errorText(error) });
      }
    });
  }
}

const reasonOfState = {
  ready: undefined,
  missing: 'speech to text is not set up',
  off: 'speech to text is turned off',
};

function whyUnheard(services: Services, { fileId, mime, name, size, durationMs }: Attachment): string | undefined {
  const length = durationMs ?? new MediaRepo(services.db).get(fileId)?.durationMs;
  const check = hearingCheck({ mime, name, durationMs: length }, hostDecodesAudio(services));
  if (check.ok) return undefined;
  if (!uploadExtension(mime, name)) return check.reason;
  return size > maxUploadBytes
    ? 'the recording is over 25 MB, too long to transcribe; ask for a shorter take'
    : undefined;
}

function failureNote(error: unknown): string {
  return noTranscript(worded(error).message);
}

function noTranscript(reason: string): string {
  return `no transcript – ${reason.charAt(0).toLowerCase()}${reason.slice(1).replace(/\.$/, '')}`;
}
