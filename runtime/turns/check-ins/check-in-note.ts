import { capitalized, cutText } from '../../../common/text/cut-text.ts';
import type { OpenLoop } from './open-loops.ts';

export const maxAsks = 3;
const maxTasksNamed = 3;

const noLoopText =
  'My last turn ended without <idle/> and nothing has brought me back since. I go on where I stopped; what waits on someone or something I park (tasks.update waiting/until, tasks.remind at); if nothing is left I answer only <idle/>.';

interface LastTurn {
  /** It wrote `<idle/>`. */
  idle?: boolean;
  failed?: boolean;
  error?: string;
}

/** What is still open and what to do about it, in the agent's first person. */
export function checkInNote(loops: readonly OpenLoop[], asks: number, { idle, failed, error }: LastTurn = {}): string {
  const sentences = [failed && failureText(error), lineText(loops), tasksText(loops)].filter(Boolean);
  const text = sentences.join(' ') || noLoopText;
  const note =
    idle && !failed
      ? `I wrote <idle/>, but ${text.replace(/^(?:Still open|The person|A colleague)/, (start) => start.toLowerCase())}`
      : text;
  return asks > 0 ? `${note} (check-in ${asks + 1} of ${maxAsks})` : note;
}

function failureText(error = ''): string {
  const why = cutText(error.trim().split('\n')[0]?.trim() ?? '', 160);
  return `My last turn failed${why && ` (${why})`} and nothing restarted it. I look at what it left and go on; when the same thing fails again I say what blocks me on the task (tasks.update waiting) instead of trying once more.`;
}

function lineText(loops: readonly OpenLoop[]): string | undefined {
  const line = loops.find((loop) => loop.kind === 'line');
  if (!line) return undefined;
  return `${capitalized(line.who)} wrote to me in ${line.chatId} and my last turn sent no answer: I answer now with a <chat to="${line.chatId}"> block.`;
}

function tasksText(loops: readonly OpenLoop[]): string | undefined {
  const tasks = loops.filter((loop) => loop.kind === 'task');
  if (tasks.length === 0) return undefined;
  const named = tasks.slice(0, maxTasksNamed).map(({ id, title }) => `${id} "${cutText(title, 80)}"`);
  const more = tasks.length > named.length ? ` (+${tasks.length - named.length} more)` : '';
  return `Still open with nothing set to bring me back: ${named.join('; ')}${more}. Each one I do now, give (tasks.update for), park (waiting/until) or drop with the reason – then <idle/>.`;
}

const tasksSentence = /still open with nothing set to bring me back: .* – then <idle\/>\./is;
const nothingLeft = 'The tasks that were open are done or were deleted since: nothing of them is left to do.';

/** Whether it names nothing but tasks: without any of them it need wake nobody. */
export function isForTasksAlone(note: string): boolean {
  const others = note.replace(tasksSentence, '…');
  return /^(I wrote <idle\/>, but )?…( \(check-in \d of \d\))?$/.test(others);
}

/** What the note says once it wakes the agent: a task that was ended or deleted meanwhile is not to be done any more. */
export function noteOfNow(note: string, loops: readonly OpenLoop[]): string {
  const named = loops.filter((loop) => loop.kind === 'task' && note.includes(`${loop.id} "`));
  // Behind "I wrote <idle/>, but" it goes on in small letters.
  return note.replace(tasksSentence, (sentence) => {
    const text = tasksText(named) ?? nothingLeft;
    return sentence.startsWith('s') ? `${text.charAt(0).toLowerCase()}${text.slice(1)}` : text;
  });
}
