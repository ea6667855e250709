import type { AskBlock, BlockResult } from '../block.ts';
import { isAskBlock } from '../catalog/block-catalog.ts';
import { uiLimits, utf8Bytes } from '../limits.ts';
import { type AppAttrs, parseAppAttrs } from './app-attrs.ts';
import { type Fence, fenceKind, splitFences } from './fences.ts';
import { parseUiFence, sniffBlockType } from './parse-ui-fence.ts';

export interface AppPart {
  kind: 'app';
  /** -1 while the fence is still being written. */
  index: number;
  attrs: AppAttrs;
  html: string;
  closed: boolean;
  error?: string;
}

/** Ui blocks and mini-apps share one `index`, counted from 0 in each message. */
export type MessagePart =
  | { kind: 'markdown'; text: string }
  | { kind: 'ui'; index: number; result: BlockResult }
  | { kind: 'ui-pending'; hint?: string }
  | { kind: 'mermaid'; source: string; closed: boolean }
  | AppPart
  | { kind: 'code'; lang: string; text: string; closed: boolean };

/** Never throws: what cannot be used becomes a part that says why. `streaming`: the text is still being written. */
export function splitMessageParts(text: string, { streaming = false } = {}): MessagePart[] {
  let count = 0;
  const parts = splitFences(text).flatMap((piece): MessagePart | MessagePart[] =>
    typeof piece === 'string' ? { kind: 'markdown', text: piece } : fenceParts(piece, streaming, () => count++),
  );
  const ids = new Set<string>();
  for (const { result } of parts.filter((part) => part.kind === 'ui'))
    if (result.ok && isAskBlock(result.block)) giveOwnId(result.block, ids);
  return parts;
}

/** Two asks of one line are two questions, also where both were given one id: by it an answer finds its own. */
function giveOwnId(ask: AskBlock, taken: Set<string>): void {
  const { id } = ask;
  if (!id) return;
  for (let number = 2; taken.has(ask.id ?? id); number++) ask.id = `${id}-${number}`;
  taken.add(ask.id ?? id);
}

function fenceParts(fence: Fence, streaming: boolean, nextIndex: () => number): MessagePart[] {
  const { name, body, closed } = fence;
  const pending = streaming && !closed;
  switch (fenceKind(name)) {
    case 'ui':
      if (pending) return [{ kind: 'ui-pending', hint: sniffBlockType(body) }];
      return parseUiFence(body, closed).map((result) => ({ kind: 'ui', index: nextIndex(), result }));
    case 'app': {
      const app = { kind: 'app', attrs: parseAppAttrs(fence.attrs), closed } as const;
      return [pending ? { ...app, index: -1, html: '' } : { ...app, index: nextIndex(), ...appContent(fence) }];
    }
    case 'mermaid':
      return [{ kind: 'mermaid', source: body, closed }];
    case 'code':
      return [{ kind: 'code', lang: name, text: body, closed }];
  }
}

function appContent({ body, closed }: Fence): Pick<AppPart, 'html' | 'error'> {
  if (utf8Bytes(body) > uiLimits.appHtmlBytes) return { html: '', error: 'app too large' };
  return closed ? { html: body } : { html: body, error: 'app fence not closed' };
}
