import { dropUndefined, textOrUndefined } from '../../../common/columns.ts';
import { normalizeEffort } from '../../../common/models/effort-levels.ts';
import type { Run } from '../../../common/records/run.ts';
import type { NextChoice } from '../next-model.ts';
import type { ModelStance } from './route-request.ts';

type PastRun = Pick<Run, 'status' | 'splitId' | 'model' | 'effort' | 'route'>;

/** `runs`: the agent's, newest first. `on`: the model of its engine session. */
export function modelStance(
  runs: readonly PastRun[],
  choice?: NextChoice,
  { on }: { on?: string } = {},
): ModelStance | undefined {
  // A model that the person picked for some words says nothing about the agent's own.
  const isOwn = (run: PastRun) => !run.splitId && run.model && run.route?.bound !== 'model';
  const finished = runs.filter((run) => run.status === 'done' && isOwn(run));
  const current = on ?? finished[0]?.model;
  const onCurrent = finished.filter((run) => run.model === current);
  // An effort that was asked for holds for one turn; the agent then returns to its usual one.
  const usual = onCurrent.find(({ route }) => (route?.effortBy ?? route?.by) !== 'request');
  const kept: ModelStance = {
    modelId: current ?? '',
    effort: normalizeEffort(usual?.effort),
    category: textOrUndefined(usual?.route?.category),
    standIn: onCurrent[0]?.route?.standIn === true || undefined,
  };

  const effort = normalizeEffort(choice?.effort);
  const askedEffort = effort && { effort, by: choice?.by, why: choice?.reason };
  if (choice?.modelId || choice?.need) {
    return dropUndefined<ModelStance>({
      ...kept,
      modelId: choice.modelId ?? kept.modelId,
      explicit: true,
      need: choice.need && dropUndefined({ kind: choice.need, from: choice.from }),
      from: current,
      now: choice.now || undefined,
      ...(askedEffort ? { ...askedEffort, category: undefined } : { asked: 'model' }),
    });
  }
  if (askedEffort) return dropUndefined<ModelStance>({ ...kept, ...askedEffort, explicit: true, asked: 'effort' });
  return current ? dropUndefined(kept) : undefined;
}

export function asksForModel(stance: ModelStance | undefined): boolean {
  return stance?.need !== undefined || (stance?.explicit === true && stance.asked !== 'effort');
}

export function asksForEffort(stance: ModelStance | undefined): boolean {
  return stance?.explicit === true && stance.asked !== 'model';
}
