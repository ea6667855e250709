import { useLayoutEffect, useState } from 'preact/hooks';
import { isAskBlock } from '../../../../../../../common/blocks/catalog/block-catalog.ts';
import { type MessagePart, splitMessageParts } from '../../../../../../../common/blocks/message/split-message-parts.ts';
import { leftOutText } from '../../../../../../../common/blocks/normalize/normalizer.ts';
import { CodeView } from '../../../../../controls/markdown/code-view.tsx';
import { boundedCache } from '../../../../../data/bounded-cache.ts';
import { findLine } from '../../../../../data/lines/lines-store.ts';
import { SignalMap } from '../../../../../data/signal-map.ts';
import { BlockView } from '../../../../blocks/block-view.tsx';
import type { BlockPartProps } from './part-place.ts';

type Place = Pick<BlockPartProps, 'messageId' | 'seq' | 'index'>;

/** By chat and block id: where blocks with that id were seen. */
const seenBlocks = new SignalMap<readonly Place[]>();

export const partsOfFinalBody = boundedCache(300, (body) => splitMessageParts(body));

export function partsOfGrowingBody(body: string): MessagePart[] {
  return splitMessageParts(body, { streaming: true });
}

export function BlockPart({ block, warnings, index, seq, authorKind, ...line }: BlockPartProps) {
  const [unfolded, setUnfolded] = useState(false);
  const { conversationId, messageId, streaming } = line;
  const byTheTeam = authorKind === 'agent' || authorKind === 'system';
  const key = `${conversationId} ${block.id}`;
  useLayoutEffect(() => {
    if (block.id && byTheTeam && !streaming) noteBlock(key, { messageId, seq, index });
  }, [key, seq, index, streaming]);

  if (isAskBlock(block) && !byTheTeam) return <CodeView code={JSON.stringify(block, null, 2)} lang="ui" />;
  const leftOut = leftOutText(warnings);
  // A line may have been deleted since, or have lost its block.
  const stands = (place: Place) =>
    partsOfFinalBody(findLine(conversationId, place.messageId)?.body ?? '').some(
      (part) => part.kind === 'ui' && part.index === place.index && part.result.ok && part.result.block.id === block.id,
    );
  const superseded = block.id && seenBlocks.get(key)?.some((place) => isBelow(place, { seq, index }) && stands(place));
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

function noteBlock(key: string, place: Place): void {
  const seen = seenBlocks.peek(key) ?? [];
  if (!seen.some(({ seq, index }) => seq === place.seq && index === place.index)) seenBlocks.set(key, [...seen, place]);
}

function isBelow(one: Place, other: Pick<Place, 'seq' | 'index'>): boolean {
  return (one.seq - other.seq || one.index - other.index) > 0;
}
