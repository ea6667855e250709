import { signal } from '@preact/signals';
import { useState } from 'preact/hooks';
import type { FilesCopied, FilesMade } from '../../../../../common/records/device.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { firstListed } from '../../../../../common/text/first-listed.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../../common/time/wait-at-most.ts';
import { Button } from '../../../controls/button.tsx';
import { confirmDialog } from '../../../controls/layers/ask.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { photosAndFiles } from '../../../data/files/photos-and-files.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';

const mostNamed = 5;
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

/** In the question whether a PC is to be removed: what goes with it. Nothing here holds up the answer. */
export function FilesMadeThere({ pc: { id, name }, there }: { pc: { id: string; name: string }; there: FilesThere }) {
  const [copied, setCopied] = useState<number>();
  const made = there.made.value;
  if (!made) return null;
  const { files, isThere } = made;

  async function copy(): Promise<void> {
    setCopied(0);
    const done = await copyHere(id, files, setCopied);
    const title = done === files.length ? `${countOf(done, 'file')} copied` : `${done} of ${files.length} files copied`;
    showToast({ title, body: `From ${name}, into the downloads of the PC that this page is from` });
  }

  return (
    <>
      {made.stored > 0 && <p role="status">{storedText(name, made, there.copied.value)}</p>}
      {files.length > 0 && (
        <p>{`Only ${name} has what agents made there: ${namesOf(files)}.${isThere ? '' : ' It cannot be reached, so they cannot be copied now.'}`}</p>
      )}
      {files.length > 0 && isThere && canCall('files.save') && (
        <div>
          <Button disabled={copied !== undefined} onClick={copy}>
            {copied === undefined ? 'Copy here first' : `${copied} of ${files.length} copied`}
          </Button>
        </div>
      )}
    </>
  );
}

function storedText(name: string, { stored, isThere }: FilesMade, copied?: FilesCopied): string {
  const all = photosAndFiles(stored);
  if (!isThere)
    return `${all} are lost with ${name}: only it has them, and it cannot be reached. To keep them, switch it on first.`;
  const { left, isOver, noRoom } = copied ?? { left: stored, isOver: false };
  if (left === 0) return `${all} that only ${name} had are copied here.`;
  if (!isOver) return `Only ${name} has ${all}. Copying them here first: ${(stored - left).toLocaleString('en')} done.`;
  const why = noRoom ? pcText('this PC has no room for them') : `${name} did not give them`;
  return `${photosAndFiles(left)} could not be copied, and are lost with ${name}: ${why}.`;
}

function namesOf(files: FilesMade['files']): string {
  return firstListed(
    files.map(({ name }) => name),
    mostNamed,
  );
}

/** Gives how many have come. */
async function copyHere(device: string, files: FilesMade['files'], onCopied: (count: number) => void): Promise<number> {
  let count = 0;
  for (const { path = '', name } of files) {
    try {
      const file = await rpc.call('files.uploadPath', { path, device });
      await rpc.call('files.save', { id: file.id, name: name.replaceAll('/', ' – ') });
      onCopied(++count);
    } catch (error) {
      console.warn('[ui] a file was not copied', name, error);
    }
  }
  return count;
}
