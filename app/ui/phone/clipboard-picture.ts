import { nativePost, onNative } from '../foundation/link/native/native-port.ts';
import { pastedImageFile } from './paste-picture.ts';

const unreadable = 'The picture on the clipboard could not be read.';
const clipboardProblems = new Map<unknown, string>([
  ['empty', 'The clipboard holds no picture. Copy one first, then try again.'],
  ['type', 'What is on the clipboard is not a picture.'],
  ['size', 'The picture on the clipboard is larger than 15 MB.'],
]);

let requests = 0;

/** Asks the phone's host for the picture on its clipboard; a text says why there is none. */
export function pasteClipboardPicture(limitMs = 15_000): Promise<File | string> {
  const id = `clip${++requests}`;
  return new Promise((resolve) => {
    const timer = setTimeout(finish, limitMs, unreadable);
    const stop = onNative('clip', (answer) => {
      if (answer.id === id) finish(clipboardProblems.get(answer.problem) ?? pastedImageFile(answer) ?? unreadable);
    });
    function finish(outcome: File | string): void {
      clearTimeout(timer);
      stop();
      resolve(outcome);
    }
    if (!nativePost({ t: 'clip', id })) finish(unreadable);
  });
}
