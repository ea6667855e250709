import { randomUUID } from 'node:crypto';
import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { asNumber, asText, type JsonObject } from '../../../../common/json.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { whyToolUnavailable, worksHere } from '../../../tools/offer/availability.ts';
import { checkArguments } from '../../../tools/pipeline/check-arguments.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { resultText } from '../../../tools/tool-result.ts';
import { toolNameOf } from '../../../tools/wire-names.ts';
import { type Decision, type DecisionRequest, decisionOutcome, noneOption } from '../../decisions/decision.ts';
import { boundWords } from '../../helper-calls/bound-words.ts';

const timeoutMs = 45 * secondMs;
const stoppedText = 'Stopped before the decision.';
const silences: Partial<Record<string, string>> = {
  none: 'No decision model answered. ',
  timeout: 'The decision model did not answer in time. ',
};

const option = is.field<string | number>(
  { type: ['string', 'number'], minLength: 1, maxLength: 500 },
  (params, key) => asNumber(params[key]) ?? asText(params[key]),
);

export const decideTool = defineTool({
  name: 'decide',
  description:
    'Hands a bounded choice to the decision model and returns its pick. It answers choice, none_fit or unsure (then I decide myself); it judges, it does not count, compute or copy exact text – for that I search or read myself.',
  fields: {
    question: is.text(1000).schema({ minLength: 1 }),
    options: is.list(option, 255).schema({ minItems: 2 }).about('2–255 texts or numbers; none_fit is always possible.'),
    context: is.text(4000).maybe().about('The facts it needs.'),
    source: is
      .record({ tool: is.text(100).schema({ minLength: 1 }), args: is.object().maybe() })
      .maybe()
      .about(
        'A read tool run first, {tool, args}, when I need the pick, not the content; only the decision model sees its output.',
      ),
  },
  category: 'think',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  hideArgs: ['context'],
  describe: ({ question, source }) =>
    reversibleEffect(`Decide${source ? ` over ${source.tool}` : ''}: ${cutText(question, 80)}`),
  async run({ question, ...args }, context) {
    const { decisions, runs, secrets } = context.services;
    const options = checkOptions(args.options);
    const source = args.source && resolveSource(args.source, context);
    const decision: Decision = decisions.available()
      ? await decide(context, { question, options: [...options.keys()], context: args.context }, source)
      : { confidence: 0, by: 'none' };

    const { by } = decision;
    const outcome = decisionOutcome(decision);
    const confidence = Math.round(decision.confidence * 100) / 100;
    const choice = options.get(decision.choice ?? '');
    const noted = {
      question: cutText(secrets.redact(question), 300),
      outcome,
      by,
      confidence,
      choice,
      source: source?.tool,
    };
    attempt(() => runs.item(context.runId, { kind: 'note', name: 'decide', data: { decision: dropUndefined(noted) } }));
    if (outcome !== 'unsure') return dropUndefined({ outcome, choice, confidence, by });
    const hint = `${silences[by] ?? ''}I decide myself${source ? ' or read the source' : ''}.`;
    return dropUndefined({ outcome, confidence, by, leaning: choice, hint });
  },
});

async function decide(
  context: ToolContext,
  asked: Pick<DecisionRequest, 'question' | 'options' | 'context'>,
  source: Source | undefined,
): Promise<Decision> {
  const { services, signal } = context;
  const facts = [asked.context?.trim(), source && (await readSource(context, source))].filter(Boolean).join('\n\n');
  const decision = await services.decisions.decide({
    ...asked,
    type: 'choice',
    purpose: 'agent',
    bound: boundWords(services, context.agent.id),
    context: facts,
    timeoutMs,
    signal,
  });
  if (signal.aborted) throw new OstrelError('cancelled', stoppedText);
  return decision;
}

async function readSource(context: ToolContext, { tool, args }: Source): Promise<string> {
  const result = await context.services.tools.call(tool, args, context, `decide-${randomUUID()}`);
  if (context.signal.aborted) throw new OstrelError('cancelled', stoppedText);
  const text = resultText(result);
  if (result.isError) throwBadRequest(`The source ${tool} gave no output for the decision: ${cutText(text, 300)}`);
  return `Output of ${tool}:\n${text}`;
}

/** The options by the text in which they go out. Refuses those that the decision model could not tell apart. */
function checkOptions(options: readonly (string | number)[]): Map<string, string | number> {
  const byLowerCase = new Map<string, { text: string; option: string | number }>();
  for (const given of options) {
    const text = String(given).trim();
    if (!text) continue;
    const option = typeof given === 'number' ? given : text;
    const twin = byLowerCase.get(text.toLowerCase());
    if (!twin) byLowerCase.set(text.toLowerCase(), { text, option });
    else if (typeof twin.option !== typeof option) {
      throwBadRequest(`The number ${text} and text "${text}" have the same label. Make the options distinct.`);
    } else if (twin.text !== text) {
      throwBadRequest(
        `"${cutText(twin.text, 80)}" and "${cutText(text, 80)}" differ only in case, so the decision model cannot tell them apart. Make the options distinct.`,
      );
    }
  }
  if (byLowerCase.size < 2) throwBadRequest('Give at least two different options.');
  if (byLowerCase.has(noneOption)) {
    throwBadRequest('Leave out "none": the decision model can always answer that none of the options fits.');
  }
  return new Map([...byLowerCase.values()].map(({ text, option }) => [text, option]));
}

interface Source {
  tool: string;
  args?: JsonObject;
}

/** The read tool whose output a decision rests on. Refuses one that the agent could not call as it is. */
function resolveSource(source: Source, context: ToolContext): Source {
  const { services, mode } = context;
  const name = toolNameOf(services.tools, source.tool);
  const tool = services.tools.get(name);
  if (!tool) {
    throwBadRequest(`Unknown source tool "${cutText(source.tool, 100)}". Name a read tool I can use, e.g. files.list.`);
  }
  if (tool.category !== 'read') {
    throwBadRequest(
      `${name} cannot be a source: a source only reads (its category is ${tool.category}). I call it myself if I need it.`,
    );
  }
  if (!worksHere(services, tool, services.modes.get(mode))) {
    throwBadRequest(`${whyToolUnavailable(services, tool)} So it cannot be a source.`);
  }
  const { args } = checkArguments({ ...tool, name: `the source ${name}` }, source.args);
  try {
    tool.describe(args, context);
  } catch (error) {
    throwBadRequest(`Invalid arguments for the source ${name}: ${errorText(error)}`);
  }
  return { tool: name, args };
}
