import { type Fence, fenceKind, splitFences } from '../../../../../../../common/blocks/message/fences.ts';
import type { MessagePart } from '../../../../../../../common/blocks/message/split-message-parts.ts';
import { Lazy } from '../../../../../controls/lazy.tsx';
import { boundedCache } from '../../../../../data/bounded-cache.ts';
import type { Line } from '../../../../../data/lines/line.ts';
import { rpc } from '../../../../../foundation/link/rpc.ts';

/** The block language is large, and most lines use none of it. */
export const blockCode = new Lazy(() => import('./block-part.tsx'));

/** Whether some of the lines would grow when the code of their blocks comes. Without a link nobody knows when. */
export function awaitsBlocks(lines: readonly Pick<Line, 'body'>[]): boolean {
  const hasBlock = ({ body }: Pick<Line, 'body'>) => body.includes('```ui') || body.includes('```app');
  return rpc.isOpen && lines.some(hasBlock) && !blockCode.get() && !blockCode.failed;
}

const piecesOf = boundedCache(300, splitFences);

/** Parts that equal those shown before keep their identity, so that they do not render again while text streams in. */
export function messageParts(
  line: Pick<Line, 'body' | 'kind' | 'state'>,
  before: readonly MessagePart[],
): MessagePart[] {
  const body = line.kind === 'answer' ? line.body.replaceAll('\n', '  \n') : line.body;
  const streaming = line.state === 'streaming';
  const parts = split(body, streaming);
  return parts.map((whole, index) => {
    const isGrowing = streaming && index === parts.length - 1 && whole.kind === 'markdown';
    const part = isGrowing ? { ...whole, text: closeOpenMarks(whole.text) } : whole;
    const shown = before[index];
    return shown && (shown === part || JSON.stringify(shown) === JSON.stringify(part)) ? shown : part;
  });
}

function split(body: string, streaming: boolean): MessagePart[] {
  const pieces = streaming ? splitFences(body) : piecesOf(body);
  const parts = pieces.map(plainPart);
  const code = parts.some(({ kind }) => kind === 'ui-pending') && blockCode.get();
  if (!code) return parts;
  return streaming ? code.partsOfGrowingBody(body) : code.partsOfFinalBody(body);
}

/** Blocks and mini-apps are pending until their code has come, and plain code if it does not. */
function plainPart(piece: string | Fence): MessagePart {
  if (typeof piece === 'string') return { kind: 'markdown', text: piece };
  const { name, body, closed } = piece;
  const kind = fenceKind(name);
  if (kind === 'mermaid') return { kind, source: body, closed };
  return kind === 'code' || blockCode.failed
    ? { kind: 'code', lang: name, text: body, closed }
    : { kind: 'ui-pending' };
}

/** Closes what the last paragraph of a text still being written has left open, and hides a half-written link. */
export function closeOpenMarks(text: string): string {
  const paragraph = text.slice(text.lastIndexOf('\n\n') + 1);
  const isOpen = (within: string, mark: string) => within.split(mark).length % 2 === 0;
  const inCode = isOpen(paragraph, '`');
  const halfLink = inCode ? '' : (/!?\[[^[\]]*\]\([^)\s]*$/.exec(paragraph)?.[0] ?? '');
  const cut = (whole: string) => whole.slice(0, whole.length - halfLink.length);
  const prose = cut(paragraph).replace(/`[^`]*(?:`|$)/g, '');
  const closers = ['**', '~~'].filter((mark) => isOpen(prose, mark)).join('');
  // A closing mark counts only right after a word.
  return inCode ? `${text}\`${closers}` : closers ? cut(text).trimEnd() + closers : cut(text);
}
