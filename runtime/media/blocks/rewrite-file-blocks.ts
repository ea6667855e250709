import { attempt } from '../../../common/attempt.ts';
import { uiLimits, utf8Bytes } from '../../../common/blocks/limits.ts';
import type { Fence } from '../../../common/blocks/message/fences.ts';
import { fenceKind, splitFences } from '../../../common/blocks/message/fences.ts';
import { parseUiFence, uiFenceValues } from '../../../common/blocks/message/parse-ui-fence.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import type { RefOptions } from './agent-attachments.ts';
import { fileSlots } from './file-slots.ts';
import type { FileServices } from './slot-resolver.ts';
import { SlotResolver } from './slot-resolver.ts';

/** Stores the files that the blocks of an agent's line name, and points the blocks at them. `files` are those stored. */
export async function rewriteFileBlocks(
  services: FileServices,
  { body, agentId, folder, maySee }: { body: string; agentId: string; folder?: string } & Pick<RefOptions, 'maySee'>,
): Promise<{ body: string; notes: string[]; files: StoredFile[] }> {
  const resolver = new SlotResolver(services, agentId, folder, maySee);
  const replacements: { fence: Fence; text: string }[] = [];
  let block = 0;
  for (const fence of splitFences(body)) {
    if (typeof fence === 'string') continue;
    const kind = fenceKind(fence.name);
    if (kind === 'app') block++;
    if (kind !== 'ui') continue;
    const text = await rewrittenFence(fence, block, resolver);
    if (text) replacements.push({ fence, text });
    block += parseUiFence(fence.body, fence.closed).length;
  }
  let lines = body.split(/\r\n?|\n/);
  for (const { fence, text } of replacements.toReversed()) {
    lines = lines.toSpliced(fence.bodyLine, fence.body.split('\n').length, text);
  }
  const rewritten = replacements.length > 0 ? lines.join('\n') : body;
  return { body: rewritten, notes: resolver.notes, files: [...resolver.stored.values()] };
}

/** Nothing when the fence stays as it is. */
async function rewrittenFence(fence: Fence, firstBlock: number, resolver: SlotResolver): Promise<string | undefined> {
  const fits = (text: string) => utf8Bytes(text) <= uiLimits.uiJsonBytes;
  const values = fence.closed && fits(fence.body) ? attempt(() => uiFenceValues(fence.body)) : undefined;
  if (!values) return undefined;
  const write = () => values.map((value) => JSON.stringify(value)).join('\n');
  const before = write();
  for (const [index, block] of values.flat().entries()) {
    for (const slot of fileSlots(block)) await resolver.resolve(slot, firstBlock + index);
  }
  const after = write();
  if (after === before) return undefined;
  if (fits(after)) return after;
  const hint = 'I split it into smaller blocks and send them again.';
  return resolver.note(firstBlock, 'with its files it is larger than 64 KB', hint);
}
