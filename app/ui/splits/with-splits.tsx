import type { ComponentChildren } from 'preact';
import { lazyView } from '../controls/lazy.tsx';
import { canCall } from '../foundation/link/session.ts';
import type { RunEntry } from '../runs/run-steps.ts';
import { splitCallContext } from '../runs/split-call-context.ts';

const LazySplitStep = lazyView(async () => (await import('./split-step.tsx')).SplitStep);

type Call = { entry: RunEntry; live: boolean };
const InLanes = (call: Call) => <LazySplitStep lanes {...call} />;
const InRows = (call: Call) => <LazySplitStep {...call} />;

/** The runs inside show their split work with its parts: side by side where there is room for `lanes`. */
export function WithSplits({ lanes, children }: { lanes?: boolean; children: ComponentChildren }) {
  const shown = lanes ? InLanes : InRows;
  return (
    <splitCallContext.Provider value={canCall('splits.list') ? shown : undefined}>{children}</splitCallContext.Provider>
  );
}
