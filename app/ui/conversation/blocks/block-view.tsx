import type { UiBlock } from '../../../../common/blocks/block.ts';
import { SourceFallback } from '../../controls/markdown/placeholders.tsx';

export interface BlockViewProps {
  block: UiBlock;
  messageId: string;
  /** The block's number within its message. */
  index: number;
  conversationId: string;
  /** The message is still being written, and may end under another id. */
  streaming: boolean;
}

/** A valid block of a message; an ask gets here only from an agent or the system. Blocks have no views yet. */
export function BlockView({ block }: BlockViewProps) {
  return (
    <SourceFallback label="This block can’t be shown here yet" source={JSON.stringify(block, null, 2)} lang="ui" />
  );
}
