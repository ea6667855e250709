import { signal } from '@preact/signals';
import type { FilesCopied, FilesMade } from '../../../../../common/records/device.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../../common/time/wait-at-most.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { photosAndFiles } from '../../../data/files/photos-and-files.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

const answerMs = 5 * secondMs;

/** What only a PC holds that may be removed. Its photos and other stored files are copied here as soon as it is known. */
export class FilesThere {
  readonly made = signal<FilesMade | undefined>(undefined);
  readonly copied = signal<FilesCopied | undefined>(undefined);
  #asked: Promise<void>;
  /** The PCs that go along with it. */
  #also: readonly string[] = [];

  constructor(private readonly pc: { id: string; name: string }) {
    this.#asked = this.#ask([]);
    this.#asked.catch(() => {});
  }

  get left(): number {
    return this.copied.value?.left ?? this.made.value?.stored ?? 0;
  }

  /**
   * The person has said yes: perhaps before they could read what is lost, or before all was copied, so whatever is lost is asked
   * about. The PCs in `also` go too, and what they have is no safe copy.
   */
  async mayGo(also: readonly string[] = []): Promise<boolean> {
    if (also.length > 0) {
      this.made.value = undefined;
      this.#asked = this.#ask(also);
    }
    // A stolen PC may take its time.
    await waitAtMost(
      answerMs,
      this.#asked.catch(() => {}),
    );
    const { name } = this.pc;
    const made = this.made.value;
    if (made && this.left === 0) return true;
    const what = made ? photosAndFiles(this.left) : 'photos and files';
    const copying = this.copied.value?.isOver ? 'They could not be copied.' : 'They are not copied yet.';
    const why = !made
      ? `${name} has not said yet whether there are any that only it has.`
      : `Only ${name} ${also.length > 0 ? 'and the PCs that go with it have' : 'has'} them. ${made.isThere ? copying : 'It cannot be reached.'}`;
    return confirmDialog({
      title: `Lose ${what}?`,
      body: `${why} If it was lost or stolen, remove it all the same.`,
      confirmLabel: 'Remove now',
      danger: true,
      careful: true,
    });
  }

  async #ask(also: readonly string[]): Promise<void> {
    this.#also = also;
    const made = await rpc.call('devices.filesMade', { id: this.pc.id, also });
    if (this.#also !== also) return;
    this.made.value = made;
    this.copied.value = undefined;
    if (made.stored > 0 && made.isThere)
      void this.#copy(also).catch((error) => console.warn('[ui] files not copied', error));
  }

  async #copy(also: readonly string[]): Promise<void> {
    for (let isOver = false; !isOver; ) {
      const copied = await rpc.call('devices.copyFiles', { id: this.pc.id, also });
      if (this.#also !== also) return;
      this.copied.value = copied;
      isOver = copied.isOver;
    }
  }
}
