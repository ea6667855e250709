import { surfaceName } from '../../../common/pointer/surface.ts';
import type { MotionStyle } from '../../../common/pointer/timed-point.ts';
import type { SecretKind } from '../../../common/records/secret.ts';
import { approveReceiver } from '../../security/secrets/tools/approve-receiver.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import type { BatchResult } from '../reading/page-state.ts';
import type { SecretCare } from '../steps/browser-step.ts';
import { tabReport } from '../tools/tab-report.ts';
import { useOf } from '../tools/tool-parts.ts';
import { commitCheck } from './commit-check.ts';
import { shownSteps } from './shown-step.ts';
import { stepLabel, type ToolStep, toBrowserStep } from './step-fields.ts';

export interface StepsCall {
  steps: readonly ToolStep[];
  tab?: string;
  motion?: MotionStyle;
  full?: boolean;
}

/** Runs an agent's steps on one tab, and tells it how far they came and what changed. */
export async function runBrowserSteps(context: ToolContext, call: StepsCall): Promise<ToolCallResult> {
  const { services, agent, status, signal } = context;
  const { steps, tab, motion, full } = call;
  status(steps.length === 1 ? shownSteps(context, steps, tab) : `${steps.length} browser steps`);
  const done = await services.browsers.batch(agent.id, {
    steps: steps.map(toBrowserStep),
    tab,
    full,
    motion,
    pace: services.settings.get().pointer?.pace,
    signal,
    use: useOf(context),
    secret: async (id, host) => {
      await approveReceiver(context, id, host);
      return services.secrets.use(id, agent.id, host);
    },
    careOf: (id) => careOf(services.secrets.find(id)?.row.kind),
    before: commitCheck(
      context,
      steps.map(({ submit }) => submit),
    ),
  });
  announcePoints(context, steps, done);
  const { changed, url, changes } = done;
  return {
    ...textResult(tabReport(context, done, changes.text, headOf(steps, done))),
    ...(done.done === 0 && done.failure !== undefined && !done.mayHaveRun && { isError: true }),
    ...effectOf(steps, done),
    structured: { done: done.done, total: done.total, changed, url, tab: done.tab, full: changes.full },
  };
}

function careOf(kind: SecretKind | undefined): SecretCare {
  if (kind === 'text') return 'shown';
  return kind === 'password' || kind === 'card' ? 'secret-field' : 'covered';
}

function headOf(
  steps: readonly ToolStep[],
  { done, total, failure, changed, urlChanged, newTab, url, tab }: BatchResult,
): string {
  const [first] = steps;
  const why = failure?.replace(/\.$/, '');
  const failed = steps[done];
  const ran =
    total === 1 && first
      ? `${stepLabel(first)}: ${why === undefined ? 'done' : `failed – ${why}`}`
      : `Batch: ${done} of ${total} steps done${why === undefined ? '' : ` – step ${done + 1} (${failed ? stepLabel(failed) : 'next'}) failed: ${why}`}`;
  const page = changed ? ' · page changed' : ' · page did not change';
  return `${ran}${page}${urlChanged ? ` (now ${url})` : ''}${newTab ? ` (now in tab ${tab})` : ''}.`;
}

/** How a step that reaches beyond the company ended, as far as the page shows it. */
function effectOf(
  steps: readonly ToolStep[],
  { done, total, changed, mayHaveRun }: BatchResult,
): Pick<ToolCallResult, 'effect'> {
  if (!steps.some(({ submit }) => submit)) return {};
  if (done === total) return { effect: { status: changed ? 'confirmed' : 'unknown' } };
  const ran = mayHaveRun ? done + 1 : done;
  return { effect: { status: steps.slice(0, ran).some(({ submit }) => submit) ? 'unknown' : 'failed' } };
}

/** People who watch see where the agent went. */
function announcePoints({ services, agent }: ToolContext, steps: readonly ToolStep[], { points }: BatchResult): void {
  const { id, name } = agent;
  for (const { step, tab, x, y, path } of points) {
    const { action, ref } = steps[step] ?? {};
    services.pointers.point({
      surface: surfaceName('agent', id, tab),
      actor: { kind: 'agent', id, name },
      x,
      y,
      path,
      action: action === 'hover' ? 'move' : 'click',
      ...(ref && { target: { ref } }),
    });
  }
}
