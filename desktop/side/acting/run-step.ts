import type { SideStep } from '../../../common/browser/side-request.ts';
import type { StepContext } from './step-context.ts';

/** Fails with a `SideError` that tells the agent why, or with the page's own error. */
export async function runStep(_context: StepContext, { action }: SideStep): Promise<void> {
  throw new Error(`${action} is not built yet.`);
}
