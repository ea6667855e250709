import { cutText } from '../../../../common/text/cut-text.ts';
import type { TraceCall } from '../../../engines/contract/engine-request.ts';
import { subconsciousId } from '../author.ts';
import { paragraphs } from '../texts.ts';
import { cutTrace } from '../trace.ts';
import type { LoopContext, LoopResult } from './loop-context.ts';
import { noToolCall } from './loop-context.ts';

const traceBudget = 5500;
const maxAnswerChars = 23_000;

/** What the agent gets of a run, however it ended. Where the whole is too long, the model's own words are cut. */
export function loopAnswer({ services, hits, told, finish, steps }: LoopContext): Pick<LoopResult, 'trace' | 'answer'> {
  const noteCall = (output: string): TraceCall => ({ tool: subconsciousId, args: {}, output });
  const calls = [...hits.calls(finish?.show ?? []), ...told.map(noteCall)];
  if (finish?.note) {
    const first = calls[0] ?? noteCall('');
    calls[0] = { ...first, output: `Noticed, to tell the person when I answer: ${finish.note}\n${first.output}` };
  }
  const trace = cutTrace({ calls }, traceBudget);
  const shown = paragraphs(...trace.calls.map(({ output }) => output));
  if (!finish?.answer) return { trace, answer: shown };

  const used = [...new Set(steps.map(({ tool }) => tool))].filter((tool) => tool !== 'done' && tool !== noToolCall);
  const toolsLine =
    used.length > 0
      ? `(This answer used: ${used.join(', ')}.)`
      : '(This answer used no tool, only the text it was given.)';
  const answer = cutText(services.secrets.redact(finish.answer), maxAnswerChars - shown.length);
  return { trace, answer: paragraphs(answer, shown, toolsLine) };
}
