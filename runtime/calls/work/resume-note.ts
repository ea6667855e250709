import type { CallStoppedWork } from '../../../common/records/call.ts';
import { inQuotes } from '../../../common/text/in-quotes.ts';
import { asLines } from '../../../common/text/wording.ts';
import { handedOver } from '../words/handed-over.ts';
import type { CallView } from './call-view.ts';

const doingChars = 200;
const shownParts = 12;

export type ResumeHow = 'word' | 'button' | 'typed' | 'voice' | 'call ended';

/** What a stopped agent reads when its work goes on. */
export function resumeNote(
  { ran, parts, doing }: CallStoppedWork,
  stoppedAt: number,
  { how, text }: { how: ResumeHow; text: string },
  { person, time }: Pick<CallView, 'person' | 'time'>,
): string {
  const stopped = `My voice stopped me at ${time(stoppedAt)}`;
  const left = doing
    ? `(I was running: ${briefly(doing)} – check what it left half done)`
    : '(check what my stopped turn left half done)';
  const titles = parts.slice(0, shownParts).map((title) => inQuotes(title));
  return asLines([
    ran ? `${stopped} ${left}.` : `${stopped}, before I had started on what was handed to me.`,
    titles.length > 0 && `My parts ${titles.join(', ')} were stopped too – I start them again if the work goes on.`,
    whyGoOn(how, person, text),
  ]);
}

function whyGoOn(how: ResumeHow, person: string, text: string): string {
  const said = text.trim() && inQuotes(handedOver(text), Infinity);
  if (said && how === 'typed') return `Then ${person} wrote in the call's chat: ${said}`;
  if (said && how === 'voice') return `My voice judged their explanation complete and passes on: ${said}`;
  if (how === 'call ended') return `Then ${person} explained and ended the call${said ? `: ${said}` : '.'}`;
  const by = { button: 'the Continue button', word: 'a resume word', typed: 'typed', voice: 'voice' }[how];
  return `Then ${person} let me go on (${by}).`;
}

function briefly(text: string): string {
  return inQuotes(text, doingChars).slice(1, -1);
}
