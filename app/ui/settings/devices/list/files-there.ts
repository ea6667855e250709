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
  readonly #asked: Promise<void>;

  constructor(private readonly pc: { id: string; name: string }) {
    this.#asked = rpc.call('devices.filesMade', { id: pc.id }).then((made) => {
      this.made.value = made;
      if (made.stored > 0 && made.isThere)
        void this.#copy().catch((error) => console.warn('[ui] files not copied', error));
    });
    this.#asked.catch(() => {});
  }

  get left(): number {
    return this.copied.value?.left ?? this.made.value?.stored ?? 0;
  }

  /** The person has said yes: perhaps before they could read what is lost, or before all was copied. */
  async mayGo(): Promise<boolean> {
    const wasTold = this.made.value?.isThere === false || this.copied.value?.isOver === true;
    // A stolen PC may take its time.
    await waitAtMost(
      answerMs,
      this.#asked.catch(() => {}),
    );
    const { name } = this.pc;
    const made = this.made.value;
    if (made && (this.left === 0 || wasTold)) return true;
    const what = made ? photosAndFiles(this.left) : 'photos and files';
    const why = !made
      ? `${name} has not said yet whether there are any that only it has.`
      : `Only ${name} has them. ${made.isThere ? 'They are not copied yet.' : 'It cannot be reached.'}`;
    return confirmDialog({
      title: `Lose ${what}?`,
      body: `${why} If it was lost or stolen, remove it all the same.`,
      confirmLabel: 'Remove now',
      danger: true,
      careful: true,
    });
  }

  async #copy(): Promise<void> {
    do this.copied.value = await rpc.call('devices.copyFiles', { id: this.pc.id });
    while (!this.copied.value.isOver);
  }
}
