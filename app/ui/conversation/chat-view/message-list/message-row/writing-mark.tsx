import { waitReason } from '../../../../../../common/org/line-waits.ts';
import { Icon } from '../../../../controls/icon.tsx';
import { pcAway } from '../../../../data/pc-away.ts';

/** Under a line that its agent still writes, unless the PC where it works is gone. */
export function WritingMark({ authorId }: { authorId: string }) {
  const away = pcAway(authorId);
  return away ? (
    <span class="broken-off">
      <Icon name="wifi-slash" size={13} /> Unfinished – {waitReason('offline', away)}
    </span>
  ) : (
    <span class="still-writing" role="img" aria-label="Still writing" />
  );
}
