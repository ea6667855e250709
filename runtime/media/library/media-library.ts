import { attempt } from '../../../common/attempt.ts';
import { clamp } from '../../../common/clamp.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isHumanId } from '../../../common/ids.ts';
import { type MediaEntry, mediaLimits } from '../../../common/records/media-entry.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import type { MediaFilter, MediaViewer } from '../media-query.ts';
import { MediaRepo } from '../media-repo.ts';

export const notInLibraryText = 'This file is not in the media library.';

/** Reads, lists and describes the company's media. It keeps nothing itself. */
export class MediaLibrary {
  readonly #repo: MediaRepo;

  constructor(private readonly services: Services) {
    this.#repo = new MediaRepo(services.db);
  }

  get(fileId: string): MediaEntry | undefined {
    return this.#repo.get(fileId);
  }

  list(filter: MediaFilter & { limit?: number } = {}, viewer: MediaViewer = { kind: 'owner' }): MediaEntry[] {
    const limit = clamp(Math.floor(filter.limit ?? mediaLimits.listed), 1, mediaLimits.maxListed);
    return this.#repo.list(filter, viewer, limit);
  }

  visibleTo(fileId: string, agentId: string): boolean {
    return this.#repo.visibleTo(fileId, agentId);
  }

  /**
   * The row, if the agent may use the file once it knows the id: a file of no chat is open to all. A file that came into
   * another chat first has the chat and the name under which this agent knows it.
   */
  openTo(fileId: string, agentId: string): MediaEntry | undefined {
    const row = this.get(fileId);
    if (!row?.conversationId || this.services.chats.isMember(row.conversationId, agentId)) return row;
    const shown = this.#repo.shownTo(fileId, agentId);
    return shown && { ...row, ...shown };
  }

  /** What is left out stays as it is. */
  describe(fileId: string, change: { description?: string; tags?: readonly string[] }, by: string): MediaEntry {
    const before = this.#require(fileId);
    const description =
      change.description === undefined ? before.description : this.cleanDescription(change.description, by);
    const tags = change.tags ? cleanTags(change.tags.map((tag) => this.#redacted(tag, by))) : (before.tags ?? []);
    if (description === before.description && tags.join('\n') === (before.tags ?? []).join('\n')) return before;

    const about = { description, tags, by: description || tags.length > 0 ? by : undefined };
    this.#repo.describe(fileId, about, this.services.clock.now());
    const row = this.#require(fileId);
    this.emit(row);
    return row;
  }

  /**
   * For what the person adds to the library itself: no clean-up takes it away. Their other PCs ask for the list each hour, and
   * before they clean a file away (`noteLibraryOf`).
   */
  keep(fileId: string): void {
    this.#repo.keep(this.#require(fileId).fileId, this.services.clock.now());
  }

  emit(row: MediaEntry): void {
    const { db, bus } = this.services;
    db.afterCommit(() => bus.emit('media.upserted', row));
  }

  cleanDescription(text: string, by: string): string | undefined {
    const lines = text.replace(/\r\n?/g, '\n').replace(/\n{3,}/g, '\n\n');
    return firstChars(this.#redacted(lines.trim(), by), mediaLimits.descriptionChars) || undefined;
  }

  #redacted(text: string, by: string): string {
    return isHumanId(by) ? text : (attempt(() => this.services.secrets.redact(text)) ?? text);
  }

  #require(fileId: string): MediaEntry {
    const row = this.get(fileId);
    if (!row) throw new OstrelError('not_found', notInLibraryText);
    return row;
  }
}

function cleanTags(given: readonly string[]): string[] {
  const byLowerCase = new Map<string, string>();
  for (const text of given) {
    const tag = firstChars(oneLine(text).replace(/^#+/, '').trim(), mediaLimits.tagChars);
    if (tag && !byLowerCase.has(tag.toLowerCase())) byLowerCase.set(tag.toLowerCase(), tag);
  }
  return [...byLowerCase.values()].slice(0, mediaLimits.tags);
}
