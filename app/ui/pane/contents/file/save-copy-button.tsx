import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import type { PathPlace } from '../path-place.ts';
import { canSaveCopy, saveCopyOfPath, saveCopyTexts } from './save-copy.ts';

export function SaveCopyButton({ place, disabled }: { place: PathPlace; disabled?: boolean }) {
  const [busy, run] = useBusyAction();
  if (!canSaveCopy(place.device)) return null;
  const { label, hint, failure } = saveCopyTexts();
  return (
    <Button title={hint} disabled={busy || disabled} onClick={() => run(() => saveCopyOfPath(place), failure)}>
      {label}
    </Button>
  );
}
