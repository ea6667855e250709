import { Button } from '../../../controls/button.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { forgetNote } from '../../../data/memory/forget-note.ts';
import { noteIdOf } from '../../../data/memory/note-files.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import type { PathPlace } from '../path-place.ts';

interface ForgetNoteButtonProps {
  place: PathPlace;
  disabled: boolean;
  onForgotten(): unknown;
}

/** Only for a file that is a note of the memory. */
export function ForgetNoteButton({ place: { path, device }, disabled, onForgotten }: ForgetNoteButtonProps) {
  const mayBeNote = !device && /[\\/]memory[\\/].+\.md$/i.test(path) && canCall('knowledge.forget');
  const { data: root } = useLoad(async () => (mayBeNote ? rpc.call('system.root') : undefined), [mayBeNote]);
  const id = root && noteIdOf(root.path, path);
  if (!id) return null;
  return (
    <Button disabled={disabled} onClick={() => forgetNote(id, onForgotten)}>
      Forget
    </Button>
  );
}
