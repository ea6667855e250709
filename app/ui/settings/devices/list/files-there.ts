import { signal } from '@preact/signals';
import type { FilesCopied, FilesMade } from '../../../../../common/records/device.ts';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { photosAndFiles } from '../../../data/files/photos-and-files.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

/** What only a PC holds that may be removed. Its photos and other stored files are copied here as soon as it is known. */
export class FilesThere {
  readonly made = signal<FilesMade | undefined>(undefined);
  readonly copied = signal<FilesCopied | undefined>(undefined);
  /** Fails when nobody can say. */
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
    await this.#asked.catch(() => {});
    if (this.left === 0 || wasTold) return true;
    const { name } = this.pc;
    const why = this.made.value?.isThere === false ? `${name} cannot be reached` : 'They are not copied yet';
    return confirmDialog({
      title: `Lose ${photosAndFiles(this.left)}?`,
      body: `Only ${name} has them. ${why}. For a PC that was lost or stolen, remove it all the same.`,
      confirmLabel: 'Remove and lose them',
      danger: true,
      careful: true,
    });
  }

  async #copy(): Promise<void> {
    do this.copied.value = await rpc.call('devices.copyFiles', { id: this.pc.id });
    while (!this.copied.value.isOver);
  }
}
