import { boundAsWork } from '../../../models/helper-calls/bound-words.ts';
import { leanPlanCall } from '../../../models/helper-calls/lean/lean-plan-call.ts';
import { structuredRunner } from '../../../models/helper-calls/structured-runner.ts';
import type { Services } from '../../../services.ts';

export type PictureModel = (request: {
  system: string;
  input: string;
  signal: AbortSignal;
}) => Promise<{ text: string; model: string; inputTokens?: number }>;

/** The cheapest model at hand, and never one that costs money. */
export function pictureModel(services: Services): PictureModel {
  return async ({ system, input, signal }) => {
    const bound = boundAsWork(services);
    const digest = { purpose: 'digest', system, signal };
    const lean = await leanPlanCall(services, {
      ...digest,
      bound,
      input,
      tier: 'small',
      effort: 'low',
      timeoutMs: 90_000,
    });
    if (lean) return { text: lean.text, model: lean.modelId, inputTokens: lean.usage.inputTokens };
    const { text, by, usage } = await structuredRunner(services, { bound })({
      ...digest,
      prompt: input,
      deadlineMs: 180_000,
      allowPaid: false,
    });
    return { text, model: by, inputTokens: usage?.inputTokens };
  };
}
