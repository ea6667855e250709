import { useState } from 'preact/hooks';
import type { FilesCopied, FilesMade } from '../../../../../common/records/device.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { listText } from '../../../../../common/text/present-texts.ts';
import { Button } from '../../../controls/button.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { photosAndFiles } from '../../../data/files/photos-and-files.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import type { FilesThere } from './files-there.ts';

const named = 5;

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

/** "a.md, b.md and 3 more" */
function namesOf(files: FilesMade['files']): string {
  const names = files.slice(0, named).map(({ name }) => name);
  const more = files.length - names.length;
  return listText(more > 0 ? [...names, `${more} more`] : names);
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
