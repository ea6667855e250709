// What an agent is told, in its own first person, about blocks that did not go out.

import { textPortion } from '../../../common/portion.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { listText } from '../../../common/text/present-texts.ts';
import type { NewLineSince } from './new-lines-since.ts';

const maxLinesShown = 5;

export const deliveryPrefix = '[chat delivery] ';

export const noChatIdText = 'My <chat> block was not posted: its to= names no chat id in straight quotes (to="1.1.5").';

/** A line without words would pass for the answer, and what stands beside the block for a thought. */
export const onlyFilesText =
  'it holds files and no words. I write it again with a few words in it, and the files go along.';

export const summaryOnlyText =
  "Text I wrote before a tool call reached Tamsel only as the model API's summary: nobody saw it, and no <chat> block in it was posted. If it held one that is not in its chat, I write that block again in my closing text, after my last tool call.";

export function refusedText(to: string, refusal: string): string {
  return `${myBlock(to)} was not posted: ${refusal}`;
}

export function imitatedCallText(to: string): string {
  return `${myBlock(to)} only imitated a tool call ("[ran …]") and was not posted: nothing of it ran; a tool runs only as a real tool call.`;
}

export function failedPostText(to: string, error: string): string {
  return `${myBlock(to)} failed to post (${cutText(error, 200)}); it did not arrive.`;
}

export function fileErrorsText(to: string, errors: string[]): string {
  return `Files of my block to ${to}: ${errors.join(' ')} The text went out without them.`;
}

export function unreadInTagText(to: string, unread: readonly string[]): string {
  const named = listText(unread.map((name) => `"${cutText(name, 40)}"`));
  return `${myBlock(to)} went out, but ${named} in its tag meant nothing: beside to="…" it takes files="…", push and quiet alone. What is missing there I send in another block.`;
}

export function cutOffText(to: string): string {
  return `${myBlock(to)} was cut off when the turn ended and was not posted.`;
}

export function heldBlockText(to: string, lines: NewLineSince[]): string {
  return `${myBlock(to)} is held: since my turn began, others wrote there – ${linesSinceText(lines)}. If mine still adds something, I write it anew (or the same words again) and it goes out; if not, I let it go.`;
}

/** What its author may write again, for which it needs all of it. */
export function heldWords(masked: string): string {
  return textPortion(masked, 12_000, (left) => `${left} more characters, which were not kept`);
}

export function heldLastTurnText(to: string, body: string, files: string): string {
  return `${myBlock(to)} from the end of my last turn was held: others wrote there meanwhile, after what I had seen. It said: "${heldWords(body)}"${files && `, with files="${files}"`}. If it still adds something to what is there now, I write it anew; if not, I end with only <idle/>.`;
}

/** Else a colleague's wish would be done with the owner's rights, and once more in the turn that it gets. */
const apartText = ', for a turn of its own: orders nothing in this one';

export function linesSinceText(lines: NewLineSince[]): string {
  if (lines.length === 0) return '(deleted by now)';
  const shown = lines
    .slice(-maxLinesShown)
    .map(({ author, at, seq, text, isApart }) => `${author} at ${at} (#${seq}${isApart ? apartText : ''}): "${text}"`);
  const earlier = lines.length - shown.length;
  return `${earlier > 0 ? `(+${earlier} earlier) ` : ''}${shown.join('; ')}`;
}

function myBlock(to: string): string {
  return `My <chat to="${to}"> block`;
}
