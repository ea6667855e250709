import { signal } from '@preact/signals';
import type { Attachment } from '../../../../common/records/message.ts';
import { fetchCode } from '../../foundation/link/fetch-code.ts';

export interface RunningUpload {
  name: string;
  /** Absent where it can't be taken back. */
  stop?(): void;
}

/**
 * The files on their way into one draft, one after the other. A lost link only makes them wait, so the person can take
 * out each that has not arrived.
 */
export class RunningUploads {
  readonly list = signal<readonly RunningUpload[]>([]);

  constructor(
    /** Resolves once the draft with it would outlast the page. */
    private readonly onStored: (file: Attachment) => unknown,
    private readonly conversationId?: string,
  ) {}

  /** Gives what takes it off the list. */
  show(upload: RunningUpload): () => void {
    this.list.value = [...this.list.peek(), upload];
    return () => void (this.list.value = this.list.peek().filter((other) => other !== upload));
  }

  async add(files: readonly File[]): Promise<void> {
    const uploads = files.map((file) => {
      const stopped = new AbortController();
      const drop = this.show({
        name: file.name,
        stop() {
          stopped.abort();
          drop();
        },
      });
      return { file, signal: stopped.signal, drop };
    });
    // A phone may have been without a link since before anything was attached.
    const { uploadInTurn } = await new Promise<typeof import('./upload-in-turn.ts')>((resolve) =>
      fetchCode(() => import('./upload-in-turn.ts'), resolve),
    );
    await uploadInTurn(uploads, this.onStored, this.conversationId);
  }
}
