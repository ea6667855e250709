import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import { aiSettings } from '../../../common/settings/section-readers.ts';
import { capitalized, countOf, cutText } from '../../../common/text/cut-text.ts';
import { joined } from '../../../common/text/wording.ts';
import { mainThread } from '../../../common/threads.ts';
import type { Services } from '../../services.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { msToAnswer, type ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { unknownItems } from '../../turns/ledger/fold/hide-items.ts';
import { workFolder } from '../../turns/presence/work-folder.ts';
import { partRoute } from '../../turns/route/part-route.ts';
import { threadOfTurn } from '../../visibility/colleague-turn.ts';
import { factsOf } from '../parts/part-facts.ts';
import type { SplitCaller } from '../split-call.ts';
import { splitLimits } from '../split-limits.ts';
import { partSpecFields, words } from './part-spec-fields.ts';

const { partsPerCall, goalChars } = splitLimits;

export const splitTool = defineTool({
  name: 'agents.split',
  description: `Splits my work into parts of me that run in parallel and come back into me. They start when my turn ends, so I end it; each comes back with its last words; a note from one wakes me for a whole turn. A fresh part runs on the model its needs asks for, not on mine. With wait they start at once and this call brings their last words back inside my turn; a new line for me ends the wait. Up to ${partsPerCall} parts; as many run at once as Settings › AI allows (${aiSettings(undefined).partsAtOnce} unless set), more wait.`,
  fields: {
    goal: words(goalChars).about('The whole job.'),
    parts: is.list(is.record(partSpecFields), partsPerCall).schema({ minItems: 1 }),
    wait: is.boolean.maybe().about('true: they start now and this call answers with what each of them brought back.'),
  },
  category: 'think',
  does: 'adds',
  // Whatever its parts have read comes back with their results.
  shows: 'company',
  needs: {},
  waits: true,
  refusedToGuests: 'Parts of me come back into me only in my own company: I split my work there.',
  reaches: 'nobody',
  describe({ parts }) {
    const titles = parts.map(({ title }) => title).join(', ');
    return reversibleEffect(cutText(`Split into ${countOf(parts.length, 'part')}: ${titles}`, 200));
  },
  run: split,
});

interface SplitArgs {
  goal: string;
  parts: object[];
  wait?: boolean;
}

async function split({ goal, parts, wait }: SplitArgs, context: ToolContext) {
  const { services, agent, runId, mode, conversationId, taskId, origin, split: own, signal, status } = context;
  const { splits } = services;
  // A part has no turn that its own parts could come back into: they join its group.
  const waits = wait === true && !own;
  const caller: SplitCaller = dropUndefined({
    agentId: agent.id,
    runId,
    modeKey: mode,
    conversationId,
    taskId,
    origin,
    split: own,
    thread: mainThread,
    cwd: workFolder(services, agent.id),
  });
  let group: ReturnType<typeof splits.create>;
  try {
    group = splits.create(caller, { goal, parts, wait: waits });
  } catch (error) {
    if (!(error instanceof OstrelError)) throw error;
    return errorResult(`${error.message} Nothing was split.`);
  }
  const made = group.splits.slice(-parts.length);
  const unhidden = unhiddenText(context, made);
  if (waits) {
    status(`Waiting for ${countOf(made.length, 'part')} of me`);
    const splitIds = made.map(({ id }) => id);
    const { text } = await splits.waitFor({ agentId: agent.id, runId, splitIds, signal, limit: msToAnswer(context) });
    return joined('\n', [text, unhidden]);
  }
  const shown = made.map(async (part) => {
    const instead = await routedInstead(services, group, part);
    return dropUndefined({ idx: part.idx, title: part.title, id: part.id, instead });
  });
  return {
    ok: true,
    groupId: group.id,
    parts: await Promise.all(shown),
    ...(unhidden && { note: unhidden }),
    next: own ? besideMe(made.length) : afterMe(made.length),
  };
}

/** Says it at once when the model that a part names would not run it. */
async function routedInstead(services: Services, group: SplitGroup, part: SplitPart): Promise<string | undefined> {
  const { model, brief } = part;
  // Only a model's id holds one.
  if (!model?.includes(':')) return undefined;
  try {
    const agent = services.agents.require(group.agentId);
    const mode = group.modeKey ?? agent.mode;
    const request = partRoute(services, { ...agent, mode }, factsOf(services, group, part), brief);
    const { modelId, reason } = await services.router.pick(request);
    if (modelId === model) return undefined;
    const name = services.catalog.get(modelId)?.name ?? modelId;
    return `${capitalized(reason.split(' · ')[0] ?? '')}. It will run on ${name} (${modelId}).`;
  } catch {
    return undefined;
  }
}

/** A part that starts with more than it was to start with costs more in each step. */
function unhiddenText({ services, agent, runId, split: own }: ToolContext, parts: readonly SplitPart[]): string {
  const thread = threadOfTurn(services, { runId: own?.parentRunId ?? runId });
  const lines = parts.flatMap(({ idx, pick }) => {
    const unknown = pick ? unknownItems(services, agent.id, thread, pick) : [];
    return unknown.length > 0 ? `Part #${idx} starts with more of my context: ${unknown.join(', ')}.` : [];
  });
  return lines.join('\n');
}

function besideMe(count: number): string {
  return count === 1
    ? 'My new part starts now beside me in my group; like mine, its notes and last words go to my origin.'
    : `My ${count} new parts start now beside me in my group; like mine, their notes and last words go to my origin.`;
}

function afterMe(count: number): string {
  const start = count === 1 ? 'My part starts' : `My ${count} parts start`;
  return `${start} as soon as this turn ends, so I end it now (a short line to the person fits). Each part comes back to me on its own as soon as it ends – its last words and what it did; a note from a part wakes me for a whole turn in between.`;
}
