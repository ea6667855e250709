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
  const key = `${conversationId} ${block.id}`;
  useLayoutEffect(() => {
    if (block.id && byTheTeam && !streaming) noteBlock(key, { seq, index });
  }, [key, seq, index, streaming]);

  if (isAskBlock(block) && !byTheTeam) return <CodeView code={JSON.stringify(block, null, 2)} lang="ui" />;
  const leftOut = leftOutText(warnings);
  const superseded = block.id && isSuperseded(key, { seq, index });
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
