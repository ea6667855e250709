import { batch, signal } from '@preact/signals';
import { reachesStart } from './chat-lines.ts';
import type { Line } from './line.ts';

/** Reads the page before a line, or the first one after a line's number. */
export type ReadFarPage = (place: { before: string } | { beforeSeq: number } | { afterSeq: number }) => Promise<Line[]>;

/** The lines around one far back in a chat, without gaps. They grow both ways. */
export class FarLines {
  readonly lines = signal<readonly Line[]>([]);
  /** They reach back to the chat's start. */
  readonly complete = signal(false);

  #newer?: Promise<number>;

  constructor(private readonly readPage: ReadFarPage) {}

  async readAround(place: { before: string } | { beforeSeq: number }): Promise<void> {
    const before = await this.readPage(place);
    const after = await this.readPage({ afterSeq: before.at(-1)?.seq ?? 0 });
    batch(() => {
      this.complete.value = reachesStart(before);
      this.lines.value = [...before, ...after];
    });
  }

  /** Gives the number of lines added. */
  async readOlder(): Promise<number> {
    const [first] = this.lines.peek();
    if (!first || this.complete.peek()) return 0;
    const page = await this.readPage({ beforeSeq: first.seq });
    batch(() => {
      this.complete.value = reachesStart(page);
      this.lines.value = [...page, ...this.lines.peek()];
    });
    return page.length;
  }

  /** Gives the number of lines added. Callers at the same time share one read. */
  readNewer(): Promise<number> {
    this.#newer ??= this.#readNewer().finally(() => (this.#newer = undefined));
    return this.#newer;
  }

  /** Only a line that is here already. */
  update(line: Line): void {
    const lines = this.lines.peek();
    const index = lines.findIndex(({ id }) => id === line.id);
    if (index >= 0) this.lines.value = lines.with(index, line);
  }

  remove(lineId: string): void {
    this.lines.value = this.lines.peek().filter(({ id }) => id !== lineId);
  }

  async #readNewer(): Promise<number> {
    const page = await this.readPage({ afterSeq: this.lines.peek().at(-1)?.seq ?? 0 });
    this.lines.value = [...this.lines.peek(), ...page];
    return page.length;
  }
}
