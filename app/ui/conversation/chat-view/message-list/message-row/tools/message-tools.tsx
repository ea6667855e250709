import { IconButton } from '../../../../../controls/button.tsx';
import { CopyButton } from '../../../../../controls/copy-button.tsx';
import type { Line } from '../../../../../data/lines/line.ts';
import { coarsePointer, compactLayout } from '../../../../../foundation/layout.ts';
import { canReply, replyToLine } from './reply-to-line.ts';

/** Opens a message's menu at a point. What the menu does is fetched with it. */
export type OpenMenu = (opened: { x: number; y: number; touch: boolean; opener?: HTMLElement }) => void;

export function MessageTools({ message, onMenu }: { message: Line; onMenu: OpenMenu }) {
  const { kind, state, body, attachments } = message;
  if (kind !== 'text' || state === 'streaming' || state === 'sending') return null;
  const final = state === 'final';
  const hasMenu = final && (canReply(message) || attachments.length > 0);
  // Under a finger, the menu has them all, and a short line stays short.
  const folds = hasMenu && compactLayout.value && coarsePointer.value;

  function openMenu({ currentTarget: opener }: { currentTarget: HTMLElement }): void {
    const { left, bottom } = opener.getBoundingClientRect();
    onMenu({ x: left, y: bottom, touch: coarsePointer.value, opener });
  }

  return (
    <span class="message-tools">
      {!folds && body.trim() && <CopyButton text={body} failureTitle="Copy failed" />}
      {!folds && final && canReply(message) && (
        <IconButton
          icon="arrow-bend-up-left"
          iconSize={14}
          size="small"
          label="Reply"
          onClick={() => replyToLine(message)}
        />
      )}
      {hasMenu && <IconButton icon="dots-three" size="small" label="More" aria-haspopup="menu" onClick={openMenu} />}
    </span>
  );
}
