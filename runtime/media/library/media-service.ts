import { existsSync } from 'node:fs';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { previewText } from '../../../common/chats/preview-text.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { FileUses, UsingLine } from '../../../common/records/file-uses.ts';
import type { MediaEntry, Thumbnail } from '../../../common/records/media-entry.ts';
import type { Message } from '../../../common/records/message.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { usesInWords, usesOf } from '../clean-up/file-uses.ts';
import { watchNamedFiles } from '../clean-up/watch-named-files.ts';
import { pdfPageCount } from '../documents/pdf-text.ts';
import { mediaKindOf } from '../facts/file-types.ts';
import { needsFacts, probeStoredFile } from '../facts/probe-facts.ts';
import { MediaRepo } from '../media-repo.ts';
import { FileRepo } from '../store/file-repo.ts';
import { forgetVisionCopies } from '../vision/vision-cache.ts';
import { FileQueue } from './file-queue.ts';
import { MediaLibrary } from './media-library.ts';
import { shownFileIds } from './shown-file-ids.ts';
import { Thumbnails } from './thumbnails.ts';
import { VideoPreviews } from './video-previews.ts';

const linesAfterCrash = 50;
const maxWaits = 5;
const maxLookedAt = 50;
const maxAlongside = 20;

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

/** Finds out what rows lack: a picture's size, a recording's length, a PDF's pages. */
class MediaProbes {
  readonly queue: FileQueue;
  readonly #repo: MediaRepo;
  readonly #waits = new Map<string, number>();

  constructor(
    private readonly services: Services,
    private readonly onFacts: (fileId: string) => void,
  ) {
    this.#repo = new MediaRepo(services.db);
    this.queue = new FileQueue(services.log, 'media probe failed', (id) => this.#probe(id));
  }

  queueStored(): void {
    for (const id of this.#repo.lackingFacts()) {
      const row = this.#repo.get(id);
      if (row && needsFacts(row) && existsSync(this.services.files.path(id))) this.queue.enqueue(id);
    }
  }

  async #probe(fileId: string): Promise<void> {
    const { files, paths, clock } = this.services;
    const row = this.#repo.get(fileId);
    if (!row || !needsFacts(row)) return;
    const path = await files.local(fileId);
    if (!existsSync(path)) return this.#waitForBlob(fileId);
    this.#waits.delete(fileId);
    const facts = await probeStoredFile(path, row.mime, (bytes) => pdfPageCount(paths, bytes));
    if (!this.queue.stopped && this.#repo.setFacts(fileId, facts, clock.now())) this.onFacts(fileId);
  }

  /** After the last wait, the blob's arrival queues the file again. */
  #waitForBlob(fileId: string): void {
    const wait = (this.#waits.get(fileId) ?? 0) + 1;
    if (wait > maxWaits) return;
    this.#waits.set(fileId, wait);
    unrefTimers.set(() => this.queue.enqueue(fileId), backoffDelay(wait, backoffTable.link));
  }
}

/** What still uses a file, in the words the person needs to decide on deleting it. */
function mediaUses(services: Services, fileId: string): FileUses {
  const { chats, files } = services;
  const uses = usesOfStored(services, fileId);
  const lines = new Map(uses.messages.map(({ id }) => [id, chats.message(id)]));
  const messages = uses.messages.map((use) => {
    const line = lines.get(use.id);
    const chat = chats.get(use.conversationId)?.title || undefined;
    return dropUndefined<UsingLine>({ ...use, chat, preview: line && previewText(line.body, line.attachments, 60) });
  });

  const others = new Set([...lines.values()].flatMap((line) => (line ? shownFileIds(line) : [])));
  others.delete(fileId);
  const alongside = [...others]
    .slice(0, maxLookedAt)
    .flatMap((id) => files.get(id) ?? [])
    .filter(({ id }) => {
      const { messages, moreMessages, mentions, other } = usesOfStored(services, id);
      return !moreMessages && !mentions && other.length === 0 && messages.every((use) => lines.has(use.id));
    })
    .slice(0, maxAlongside)
    .map(({ id, name }) => ({ fileId: id, name }));
  return { ...uses, messages, ...(alongside.length > 0 && { alongside }) };
}

/** Deletes a file for good, with the messages that the person agreed to delete. */
function deleteMedia(services: Services, fileId: string, messageIds: readonly string[]): void {
  const uses = usesOfStored(services, fileId);
  if (uses.busy) refuse('An agent is working with this file right now. Try again when it is done.', uses);
  if (uses.other.length > 0) {
    const others = usesInWords({ messages: [], other: uses.other });
    refuse(`This file is still used by ${others}. Remove it there first.`, uses);
  }
  if (uses.moreMessages || uses.messages.some(({ id }) => !messageIds.includes(id))) {
    refuse(`This file is still in ${usesInWords(uses)}.`, uses);
  }

  for (const { id } of uses.messages) services.chats.removeMessage(id, humanId);
  const left = usesOfStored(services, fileId);
  if (left.busy || left.messages.length > 0 || left.other.length > 0) {
    refuse(`This file is still used by ${usesInWords(left) || 'an agent'}.`, left);
  }
  if (!services.files.remove(fileId)) refuse('The file is being stored right now. Try again in a moment.', left);
}

function usesOfStored({ db, files, paths, clock }: Services, fileId: string): FileUses {
  if (!files.get(fileId)) throw new OstrelError('not_found', 'This file does not exist.', { details: { fileId } });
  return usesOf(db, fileId, paths, clock.now());
}

function refuse(text: string, uses: FileUses): never {
  throw new OstrelError('conflict', text, { details: { uses } });
}
