import { IconButton } from '../../../../../controls/button.tsx';
import { CopyButton } from '../../../../../controls/copy-button.tsx';
import type { Line } from '../../../../../data/lines/line.ts';
import { coarsePointer } from '../../../../../foundation/layout.ts';
import { canReply, replyToLine } from './reply-to-line.ts';

/** Opens a message's menu at a point. What the menu does is fetched with it. */
export type OpenMenu = (opened: { x: number; y: number; touch: boolean; opener?: HTMLElement }) => void;

export function MessageTools({ message, onMenu }: { message: Line; onMenu: OpenMenu }) {
  const { kind, state, body, attachments } = message;
  if (kind !== 'text' || state === 'streaming' || state === 'sending') return null;
  const final = state === 'final';

  function openMenu({ currentTarget: opener }: { currentTarget: HTMLElement }): void {
    const { left, bottom } = opener.getBoundingClientRect();
    onMenu({ x: left, y: bottom, touch: coarsePointer.value, opener });
  }

  return (
    <span class="message-tools">
      {body.trim() && <CopyButton text={body} failureTitle="Copy failed" />}
      {final && canReply(message) && (
        <IconButton
          icon="arrow-bend-up-left"
          iconSize={14}
          size="small"
          label="Reply"
          onClick={() => replyToLine(message)}
        />
      )}
      {final && (canReply(message) || attachments.length > 0) && (
        <IconButton icon="dots-three" size="small" label="More" aria-haspopup="menu" onClick={openMenu} />
      )}
    </span>
  );
}
