import { throwNotFound } from '../../../common/errors.ts';
import type { FileUses } from '../../../common/records/file-uses.ts';
import type { MediaEntry, Thumbnail } from '../../../common/records/media-entry.ts';
import type { Message } from '../../../common/records/message.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { guarded } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { watchNamedFiles } from '../clean-up/watch-named-files.ts';
import { mediaKindOf } from '../facts/file-types.ts';
import { needsFacts } from '../facts/probe-facts.ts';
import { MediaRepo } from '../media-repo.ts';
import { FileRepo } from '../store/file-repo.ts';
import { forgetVisionCopies } from '../vision/vision-cache.ts';
import { MediaLibrary } from './media-library.ts';
import { MediaProbes } from './media-probes.ts';
import { deleteMedia, mediaUses } from './media-uses.ts';
import { shownFileIds } from './shown-file-ids.ts';
import { Thumbnails } from './thumbnails.ts';
import { VideoPreviews } from './video-previews.ts';

const linesAfterCrash = 50;

/** Keeps the media library in step with the file store and the chats. */
export class MediaService {
  readonly library: MediaLibrary;
  readonly thumbs: Thumbnails;
  readonly #repo: MediaRepo;
  readonly #probes: MediaProbes;
  readonly #previews: VideoPreviews;
  #scanAtStart?: Promise<void>;

  constructor(private readonly services: Services) {
    this.library = new MediaLibrary(services);
    this.thumbs = new Thumbnails(services);
    this.#repo = new MediaRepo(services.db);
    this.#previews = new VideoPreviews(services, (id) => this.#announce(id));
    this.#probes = new MediaProbes(services, (id) => {
      this.#announce(id);
      this.#previews.consider(id);
    });
  }

  start(): void {
    const { bus, clock, log } = this.services;
    for (const event of ['message.created', 'message.updated'] as const) {
      bus.on(event, (line) => guarded(log, 'media link failed', () => this.#linkMessage(line), { messageId: line.id }));
    }
    watchNamedFiles(this.services);
    guarded(log, 'earlier media not kept', () => this.#repo.keepEarlier(clock.now()));
    this.#scanAtStart = nextRound().then(() => {
      if (this.#probes.queue.stopped) return;
      guarded(log, 'last media not linked', () => this.#linkLastLines());
      guarded(log, 'waiting media not queued', () => this.#probes.queueStored());
      guarded(log, 'waiting videos not queued', () => this.#previews.queueStored());
    });
  }

  /** What is cut short here is taken up again at the next start. */
  stop(): void {
    this.#probes.queue.stop();
    this.#previews.queue.stop();
    this.thumbs.stop();
  }

  async idle(): Promise<void> {
    await this.#scanAtStart;
    await this.#probes.queue.idle();
    await this.#previews.queue.idle();
  }

  onFileStored(file: StoredFile): void {
    if (this.#previews.owns(file.id)) return;
    guarded(this.services.log, 'media row not recorded', () => this.record(file), { id: file.id });
  }

  /** Copies of a file that is gone would be nobody's, and open to every agent by their paths. */
  onFileRemoved(id: string): void {
    this.#probes.queue.drop(id);
    this.thumbs.forget(id);
    forgetVisionCopies(this.services, id);
  }

  /** The file's bytes came from a linked PC. */
  arrived(id: string): void {
    guarded(this.services.log, 'media arrival not probed', () => this.#complete(this.#repo.get(id)), { id });
  }

  /** Gives the file a row, and a row without a chat this one. */
  record(file: StoredFile, conversationId?: string): MediaEntry {
    const { id: fileId, mime, durationMs } = file;
    const now = this.services.clock.now();
    const isNew = this.#repo.insert({ ...file, fileId, conversationId, kind: mediaKindOf(mime) }, now);
    const isLinked = conversationId !== undefined && this.#repo.link(fileId, conversationId, now);
    const gainedLength = !this.#repo.get(fileId)?.durationMs && this.#repo.setFacts(fileId, { durationMs }, now);
    const row = this.#repo.get(fileId) ?? throwNotFound('File', { id: fileId });
    if (isNew || isLinked || gainedLength) this.library.emit(row);
    this.#complete(row);
    return row;
  }

  thumb(fileId: string): Promise<Thumbnail | null> {
    return this.thumbs.thumb(fileId);
  }

  uses(fileId: string): FileUses {
    return mediaUses(this.services, fileId);
  }

  delete(fileId: string, { messageIds = [] }: { messageIds?: readonly string[] } = {}): void {
    deleteMedia(this.services, fileId, messageIds);
  }

  /** A file whose line a crash kept from being announced has no chat, and would be open to every agent. */
  #linkLastLines(): void {
    for (const line of this.services.chats.messageStore.newest(linesAfterCrash)) this.#linkMessage(line);
  }

  #linkMessage(line: Message): void {
    const { db, clock } = this.services;
    for (const id of shownFileIds(line)) {
      const unrecorded = this.#repo.get(id) ? undefined : new FileRepo(db).get(id);
      if (unrecorded) this.record(unrecorded, line.conversationId);
      else if (this.#repo.link(id, line.conversationId, clock.now())) this.#announce(id);
    }
  }

  #complete(row: MediaEntry | undefined): void {
    if (row && needsFacts(row)) this.#probes.queue.enqueue(row.fileId);
    else if (row?.kind === 'video') this.#previews.consider(row.fileId);
  }

  #announce(fileId: string): void {
    const row = this.#repo.get(fileId);
    if (row) this.library.emit(row);
  }
}
