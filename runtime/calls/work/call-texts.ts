import { endsPortion } from '../../../common/portion.ts';
import type { LiveCallState } from '../../../common/records/call.ts';
import { capitalized, oneLine } from '../../../common/text/cut-text.ts';
import { inQuotes } from '../../../common/text/in-quotes.ts';
import { asLines } from '../../../common/text/wording.ts';
import { callLineText, fitCallLines, type LineInCall, tokensOf } from '../words/call-line-text.ts';
import type { CallView } from './call-view.ts';
import type { Unseen } from './unseen-lines.ts';

const budget = 600;
/** However long the rest is, the lines get this much. */
const leastForLines = 80;
export const titleChars = 80;
const blockLines = 120;
const blockChars = 12_000;

export type CallMode = 'now' | 'next';

/** What an agent is told of a call. */
export interface HandedOver extends Unseen {
  /** What the voice hands to the agent. */
  voiceRead?: { text: string; mode: CallMode };
}

/** What goes into a running turn, or into the wake that starts one. */
export function deliveryNote(
  state: LiveCallState,
  unseen: HandedOver,
  view: CallView,
  { mode, isWake }: { mode: CallMode; isWake: boolean },
): string {
  const call = `Live call in ${view.title ? inQuotes(view.title, titleChars) : `the chat ${view.chatId}`}`;
  const whileRunning = isWake
    ? `[${call}: my voice hands this to me]`
    : `[${call}: new since my last step] Nothing of it has to stop my work.`;
  const opening =
    mode === 'now' ? `[${call}: my voice passes this on now] I take it into account in this work now.` : whileRunning;
  return asLines([
    opening,
    state.stop && `Work stop: ${stopText(state, view)}.`,
    newLines(unseen, view, budget - tokensOf(opening)),
  ]);
}

export function newLines({ lines, gone, voiceRead }: HandedOver, view: CallView, tokens = budget): string {
  const when = voiceRead?.mode === 'now' ? 'now' : 'for my next step';
  const read = voiceRead && `  My voice's read: ${oneLine(voiceRead.text)} – ${when}.`;
  const fitted = fitCallLines(lines, view, Math.max(tokens - (read ? tokensOf(read) : 0), leastForLines));
  const [first, last] = [lines[0], lines.at(-1)];
  if (!first && !read) return '';
  const earlier = fitted.collapsed + gone;
  return asLines([
    `New since my last step${first && last ? ` (${view.time(first.at)}–${view.time(last.at)})` : ''}:`,
    earlier > 0 && `  …${earlier} earlier ${earlier === 1 ? 'line' : 'lines'} – in the chat`,
    ...fitted.texts,
    read,
  ]);
}

/** What was said since somebody last saw the call; nothing when that is nothing. It may be read in a turn about another chat. */
export function endBlock(lines: readonly LineInCall[], view: CallView): string | undefined {
  if (lines.length === 0) return undefined;
  const texts = lines.slice(-blockLines).map((line) => callLineText(line, view));
  const all = texts.join('\n');
  return asLines([
    `The call in the chat ${view.chatId} has ended. What was said in it since I last saw it, in order:`,
    lines.length > texts.length && `…${lines.length - texts.length} earlier lines – in the chat`,
    endsPortion(all, [0, blockChars], (left) => `${left} earlier characters – in the chat`),
  ]);
}

export function stopText({ stop, agents }: LiveCallState, { person, time }: CallView): string {
  if (!stop) return 'none';
  const how = { word: 'saying stop', button: 'the Stop button', voice: 'the voice' }[stop.by];
  const held = agents.filter(({ agentId }) => stop.agents.includes(agentId)).map(({ name }) => name);
  return `${capitalized(person)} stopped the work at ${time(stop.at)} by ${how}${held.length > 0 ? ` – ${held.join(', ')} on hold` : ''}`;
}
