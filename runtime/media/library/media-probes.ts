import { existsSync } from 'node:fs';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { pdfPageCount } from '../documents/pdf-text.ts';
import { needsFacts, probeStoredFile } from '../facts/probe-facts.ts';
import { MediaRepo } from '../media-repo.ts';
import { FileQueue } from './file-queue.ts';

const maxWaits = 5;

/** Finds out what rows lack: a picture's size, a recording's length, a PDF's pages. */
export class MediaProbes {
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
