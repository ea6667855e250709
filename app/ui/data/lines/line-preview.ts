import { previewText } from '../../../../common/chats/preview-text.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { markdownRuler } from '../../../../common/text/markdown-ruler.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { allAgentsById } from '../organisation.ts';
import { hiddenKeys } from './hidden-keys.ts';
import type { Line } from './line.ts';

/** Escaped characters wait in the private-use range, where no rule below touches them. */
const asideStart = 0xe000;
/** A preview shows a text's beginning; reading on would only cost time. */
const maxRead = 2000;

/** Markdown as one line of plain text. */
export function linePreview(text: string, length = 140): string {
  const plain = text
    .replace(/\\([!-/:-@[-`{-~])/g, (_, mark: string) => String.fromCharCode(asideStart + mark.charCodeAt(0)))
    .replace(/```[\s\S]*?(?:```|$)/g, ' ')
    .slice(0, maxRead)
    .replace(markdownRuler, '')
    .replace(/!\[[^\]]*\]\([^)]*\)/g, ' ')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^[ \t]{0,3}(?:#{1,6}[ \t]|> ?|[*+] +)/gm, '')
    .replace(/(\*\*|__|~~)(\S(?:.*?\S)??)\1/g, '$2')
    .replace(/(?<![\p{L}\p{N}])([*_])(\S(?:.*?\S)??)\1(?![\p{L}\p{N}])/gu, '$2')
    .replace(/\*{2,}|`/g, '')
    .replaceAll('|', ' ')
    .replace(/[\ue021-\ue07e]/g, (aside) => String.fromCharCode(aside.charCodeAt(0) - asideStart));
  return brief(plain, length);
}

/** A line that is nothing but a block or files is named after those, an empty one after its end. Its keys are masked, as in its row. */
export function lineSummary(line: Line, length: number): string {
  const { masked } = hiddenKeys(line);
  return linePreview(masked, length) || previewText(masked, line.attachments, length) || brokenOffText(line);
}

/** Of an answer that did not come to its end; empty for any other line. */
export function brokenOffText({ authorId, state, meta }: Pick<Line, 'authorId' | 'state' | 'meta'>): string {
  if (state !== 'failed' && state !== 'stopped') return '';
  const { error = state === 'failed' ? 'Failed' : 'Stopped', nextTry } = meta;
  const isGone = allAgentsById.value.get(authorId)?.archivedAt !== undefined;
  if (!nextTry || isGone) return error;
  // Its time passes without it while the app is closed or the agent is paused.
  const now = pageNow();
  return `${error} ${nextTry > now ? `Next try ${timeOrDayTime(nextTry, undefined, now)}.` : 'It is tried again.'}`;
}
