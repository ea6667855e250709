import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import type { JsonObject } from '../../../common/json.ts';
import { maxRequestSummary } from '../../../common/records/security-request.ts';
import { brief, firstChars } from '../../../common/text/cut-text.ts';
import { coerceToSchema } from '../../tools/pipeline/coerce-to-schema.ts';
import { unsaidArguments } from '../../tools/pipeline/unsaid-arguments.ts';
import { schemaProblems } from '../../tools/schema-problems.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { errorResult, resultContentText, textResult } from '../../tools/tool-result.ts';
import { actTool } from './act-tool.ts';
import { keyTool, typeTool } from './key-tools.ts';
import { planOnScreen } from './known-windows.ts';
import { clickTool, dragTool, scrollTool } from './pointer-tools.ts';
import { type ScreenTool, screenTool, takeStep } from './screen-tool.ts';
import { waitTool } from './wait-tool.ts';

const tools: Record<string, ScreenTool> = {
  act: actTool,
  click: clickTool,
  type: typeTool,
  key: keyTool,
  scroll: scrollTool,
  drag: dragTool,
  wait: waitTool,
};

interface Step {
  tool: string;
  args?: JsonObject;
}

export const batchTool = {
  ...screenTool({
    name: 'computer.batch',
    description:
      "Runs up to 20 steps of computer.act, click, type, key, scroll, drag and wait in one call, in order, stopping at the first that fails. I get how many ran and each step's answer.",
    fields: {
      steps: is
        .list(
          is.record({
            tool: is.oneOf(Object.keys(tools)),
            args: is.object().maybe().about('The arguments that tool takes.'),
          }),
          20,
        )
        .schema({ minItems: 1 }),
    },
    does: 'sends',
    shows: 'inside',
    waitFor: 'screen',
    windows: ({ steps }, context) => windowsOf(steps, context),
    summary: ({ steps }, context) => {
      const labels = steps.map((step) => toolOf(step).describe(argsOf(step), context).summary);
      return firstChars(`Batch of ${steps.length}: ${labels.join('; ')}`, 900);
    },
    given: ({ steps }, context) => steps.map((step, at) => stepInWords(step, at + 1, context)).join('\n'),
    isSeries: ({ steps }) => steps.every((step) => toolOf(step).isSeries(argsOf(step))),
    reversible: false,
    run: ({ steps }, context) => runSteps(steps, context),
  }),
};

/** What keys and clicks meet depends on what an earlier step has brought forward. */
function windowsOf(steps: readonly Step[], context: ToolContext): (number | undefined)[] {
  return planOnScreen(context.services, (raise) => {
    let front: number | undefined;
    return steps.flatMap((step) => {
      const tool = toolOf(step);
      const args = argsOf(step);
      if (problemsOf(step).length > 0) return [];
      const touched = tool.windows(args, context).map((window) => window ?? front);
      if (args.action === 'focus_window' || (tool === typeTool && args.ref)) {
        [front] = touched;
        raise(front);
      }
      return touched;
    });
  });
}

/** Only its number begins a line at the edge. */
function stepInWords(step: Step, number: number, context: ToolContext): string {
  const [tool, args] = [toolOf(step), argsOf(step)];
  const { summary, given = unsaidArguments(tool, args, summary) } = tool.describe(args, context);
  const more = given && `\n  ${given.replaceAll('\n', '\n  ')}`;
  return `${number}. ${brief(summary, maxRequestSummary)}${more}`;
}

async function runSteps(steps: readonly Step[], context: ToolRun) {
  const lines: string[] = [];
  let stopped = '';
  for (const [index, step] of steps.entries()) {
    const tool = toolOf(step);
    const name = `#${index + 1} ${tool.name}`;
    const args = argsOf(step);
    const problems = problemsOf(step);
    if (problems.length > 0) stopped = `${name}: invalid arguments – ${problems.join('; ')}`;
    else {
      try {
        const result = await takeStep(tool, args, context);
        lines.push(`${name}: ${resultContentText(result).trim()}`);
        if (result.isError) stopped = `${name} did not do what it should (above).`;
      } catch (error) {
        context.signal.throwIfAborted();
        stopped = `${name} failed: ${errorText(error)}`;
      }
    }
    if (stopped) break;
  }
  const head = `Ran ${lines.length} of ${steps.length} steps.${stopped && ` Stopped: ${stopped}`}`;
  const text = [head, ...lines].join('\n');
  const structured = { done: lines.length, total: steps.length };
  return { ...(stopped ? errorResult(text) : textResult(text)), structured };
}

function problemsOf(step: Step): string[] {
  return schemaProblems(argsOf(step), toolOf(step).inputSchema);
}

function toolOf({ tool }: Step): ScreenTool {
  return tools[tool] ?? throwBadRequest('A batch step is one of act, click, type, key, scroll, drag, wait.');
}

function argsOf(step: Step): JsonObject {
  return coerceToSchema(step.args ?? {}, toolOf(step).inputSchema) as JsonObject;
}
