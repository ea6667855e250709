import { useLayoutEffect, useState } from 'preact/hooks';
import { isAskBlock } from '../../../../../../../common/blocks/catalog/block-catalog.ts';
import { type MessagePart, splitMessageParts } from '../../../../../../../common/blocks/message/split-message-parts.ts';
import { leftOutText } from '../../../../../../../common/blocks/normalize/normalizer.ts';
import { CodeView } from '../../../../../controls/markdown/code-view.tsx';
import { boundedCache } from '../../../../../data/bounded-cache.ts';
import { SignalMap } from '../../../../../data/signal-map.ts';
import { BlockView } from '../../../../blocks/block-view.tsx';
import type { BlockPartProps } from './part-place.ts';

interface Place {
  seq: number;
  index: number;
}

/** By chat and block id: where the newest block with that id stands. */
const latestBlocks = new SignalMap<Place>();

export const partsOfFinalBody = boundedCache(300, (body) => splitMessageParts(body));

export function partsOfGrowingBody(body: string): MessagePart[] {
  return splitMessageParts(body, { streaming: true });
}

export function BlockPart({ block, warnings, index, seq, authorKind, ...line }: BlockPartProps) {
  const [unfolded, setUnfolded] = useState(false);
  const { conversationId, streaming } = line;
  const byTheTeam = authorKind === 'agent' || authorKind === 'system';
  useLayoutEffect(() => {
    if (block.id && byTheTeam && !streaming) noteBlock(conversationId, block.id, { seq, index });
  }, [block.id, seq, index, streaming]);

  if (isAskBlock(block) && !byTheTeam) return <CodeView code={JSON.stringify(block, null, 2)} lang="ui" />;
  const leftOut = leftOutText(warnings);
  const superseded = block.id && isSuperseded(conversationId, block.id, { seq, index });
  return (
    <>
      {superseded && (
        <button
          type="button"
          class="superseded touch-target"
          aria-expanded={unfolded}
          onClick={() => setUnfolded(!unfolded)}
        >
          Updated below
        </button>
      )}
      {(!superseded || unfolded) && <BlockView block={block} index={index} {...line} />}
      {leftOut && !superseded && <small>{leftOut}</small>}
    </>
  );
}

function noteBlock(chatId: string, blockId: string, place: Place): void {
  const known = latestBlocks.peek(`${chatId} ${blockId}`);
  if (!known || isBelow(place, known)) latestBlocks.set(`${chatId} ${blockId}`, place);
}

/** Read in a view, it follows the newer blocks. */
function isSuperseded(chatId: string, blockId: string, place: Place): boolean {
  const latest = latestBlocks.get(`${chatId} ${blockId}`);
  return latest !== undefined && isBelow(latest, place);
}

function isBelow(one: Place, other: Place): boolean {
  return (one.seq - other.seq || one.index - other.index) > 0;
}
