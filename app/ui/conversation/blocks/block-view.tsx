import type { UiBlock } from '../../../../common/blocks/block.ts';
import { isAskBlock } from '../../../../common/blocks/catalog/block-catalog.ts';
import { humanId } from '../../../../common/ids.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { findLine, shownLines } from '../../data/lines/lines-store.ts';
import { authorName } from '../../data/organisation.ts';
import { takesPart } from '../../data/taking-part.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { readPersonMarker } from '../../web-app/person-marker.ts';
import { AskFrame } from './asks/ask-frame.tsx';
import { memberAsk } from './asks/member-ask.ts';
import { DisplayBlockView } from './display/display-block-view.tsx';

export interface BlockViewProps {
  block: UiBlock;
  conversationId: string;
  messageId: string;
  /** The block's number within its message. */
  index: number;
  /** The message is still being written, and may end under another id. */
  streaming: boolean;
}

/** A valid block of a message; an ask gets here only from an agent or the system. */
export function BlockView({ block, conversationId, messageId, index, streaming }: BlockViewProps) {
  if (!isAskBlock(block)) return <DisplayBlockView block={block} />;
  const target = { kind: 'block', messageId, blockIndex: index } as const;
  // What was begun in one question must not be sent as the answer to its rewritten form.
  const chat = chatsById.get(conversationId);
  const hasEnded = chat !== undefined && (!takesPart(chat) || chat.ofOthers);
  const line = findLine(conversationId, messageId);
  const asked = line?.meta.asks ?? humanId;
  const isOthers = asked !== humanId;
  // Without a link, only the browser knows whose it is.
  const isMember = session.value ? !canCall('blocks.answer') : readPersonMarker() !== undefined;
  const hasSpoken =
    isOthers && shownLines(conversationId).some(({ authorId, seq }) => authorId === asked && seq > (line?.seq ?? 0));
  return (
    <AskFrame
      key={JSON.stringify(block)}
      block={block}
      target={target}
      {...(isMember ? memberAsk(conversationId, target, block, isOthers) : undefined)}
      streaming={streaming}
      hasEnded={hasEnded}
      asksOther={isOthers ? authorName(asked) : undefined}
      isAwaited={isOthers && !hasSpoken}
    />
  );
}
