import { normalizeEffort } from '../../../../common/models/effort-levels.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import type { SplitGroupView, SplitPartView } from '../../../../common/records/split.ts';
import { hasEnded } from '../../../../common/records/split.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { spanLength } from '../../controls/time-texts.ts';
import { effortLabel } from '../../controls/value-texts.ts';
import { splitCounts } from './split.ts';

const tierLabels: Record<string, string> = {
  cheap: 'Cheaper model',
  strong: 'Stronger model',
  check: 'Small model',
  chain: 'Strong model',
  judgment: 'Strongest model',
};

type NameOf = (modelId: string) => string | undefined;
type ShownRun = Pick<LiveActivity, 'model' | 'modelName' | 'effort'>;

export function splitProgressText(group: SplitGroupView): string {
  const { done, total } = splitCounts(group);
  return `${done} of ${total} done`;
}

export function splitPartOf({ idx, of }: SplitPartView): string {
  return `Part ${idx} of ${of}`;
}

export function splitDuration(part: SplitPartView): string {
  const { startedAt = part.run?.startedAt, endedAt = part.run?.endedAt } = part;
  return hasEnded(part) ? spanLength({ startedAt, endedAt }) : '';
}

function tokenCountText(count: number): string {
  if (count < 1000) return String(count);
  return `${count < 100_000 ? Math.round(count / 100) / 10 : Math.round(count / 1000)}k`;
}

export function tokenText({ inputTokens = 0, outputTokens = 0 } = {}): string {
  return inputTokens || outputTokens ? `${tokenCountText(inputTokens)} in · ${tokenCountText(outputTokens)} out` : '';
}

/** What ran, else what runs now, else what was asked for. */
function modelLabel(part: SplitPartView, nameOf: NameOf, live?: ShownRun): { name: string; effort: string } {
  const run: ShownRun | undefined = part.run?.model ? part.run : live?.model ? live : undefined;
  const asked = part.model === 'same' ? '' : (part.model ?? '');
  const model = run?.model ?? asked;
  const name = run?.modelName?.trim() || (!run && tierLabels[model]) || (model && nameOf(model)) || model;
  const effort = normalizeEffort(run?.effort ?? part.effort);
  return { name, effort: effort && effort !== 'none' ? effortLabel(effort) : '' };
}

export function modelChipText(part: SplitPartView, nameOf: NameOf, live?: ShownRun): string {
  const { name, effort } = modelLabel(part, nameOf, live);
  return presentTexts([name, effort, part.temperature !== undefined && `T ${part.temperature}`]).join(' · ');
}
