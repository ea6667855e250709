import type { ElementFacts } from '../../../common/browser/element-facts.ts';
import type { SideStep } from '../../../common/browser/side-request.ts';
import type { StepContext } from './step-context.ts';

/**
 * What the step would press, or what its keys would go to; null when that is nothing, or when the page waits for an answer
 * in a window of its own (`tab.dialog`).
 */
export async function describeTarget(
  _context: Pick<StepContext, 'tab' | 'group'>,
  { action }: SideStep,
): Promise<ElementFacts | null> {
  throw new Error(`The target of ${action} can't be read yet.`);
}
