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

/** Where the newest block stands that was posted under a key. */
const latestBlocks = new SignalMap<Place>();

export const partsOfFinalBody = boundedCache(300, (body) => splitMessageParts(body));

export function partsOfGrowingBody(body: string): MessagePart[] {
  return splitMessageParts(body, { streaming: true });
}

export function BlockPart({ block, warnings, index, seq, authorId, authorKind, ...line }: BlockPartProps) {
  const [unfolded, setUnfolded] = useState(false);
  const { conversationId, streaming } = line;
  const byTheTeam = authorKind === 'agent' || authorKind === 'system';
  const asks = isAskBlock(block);
  const key = `${conversationId} ${block.id}`;
  // What waits for an answer is never folded: only its agent's next question under that id takes its place.
  const ownKey = asks ? `${key} ${authorId}` : key;
  useLayoutEffect(() => {
    if (block.id && byTheTeam && !streaming) for (const name of new Set([key, ownKey])) noteBlock(name, { seq, index });
  }, [ownKey, seq, index, streaming]);

  if (asks && !byTheTeam) return <CodeView code={JSON.stringify(block, null, 2)} lang="ui" />;
  const leftOut = leftOutText(warnings);
  const superseded = block.id && isSuperseded(ownKey, { seq, index });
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
  const known = latestBlocks.peek(key);
  if (!known || isBelow(place, known)) latestBlocks.set(key, place);
}

/** Read in a view, it follows the newer blocks. */
function isSuperseded(key: string, place: Place): boolean {
  const latest = latestBlocks.get(key);
  return latest !== undefined && isBelow(latest, place);
}

function isBelow(one: Place, other: Place): boolean {
  return (one.seq - other.seq || one.index - other.index) > 0;
}
