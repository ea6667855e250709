import type { BlockWarning, UiBlock } from '../../../../../../../common/blocks/block.ts';
import type { AuthorKind } from '../../../../../../../common/records/message.ts';

/** The facts of its message that a part depends on: the text that grows below it is not among them. */
export interface PartPlace {
  messageId: string;
  conversationId: string;
  seq: number;
  authorKind: AuthorKind;
  streaming: boolean;
}

export type BlockPartProps = PartPlace & { block: UiBlock; warnings: readonly BlockWarning[]; index: number };
