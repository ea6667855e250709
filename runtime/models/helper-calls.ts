// The runtime's own short model calls, as far as they are needed yet. They come with the model router.
import type { JsonObject } from '../../common/json.ts';
import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';

interface HelperRequest {
  purpose: string;
  system: string;
  signal?: AbortSignal;
}

interface LeanRequest extends HelperRequest {
  input: string;
  tier?: 'local' | 'small' | 'strong' | 'frontier';
  effort?: string;
  timeoutMs?: number;
}

interface StructuredRequest extends HelperRequest {
  prompt: string;
  /** The JSON schema of the answer. */
  schema?: JsonObject;
  deadlineMs?: number;
  /** False: never paid use, whatever the setting says. */
  allowPaid?: boolean;
}

interface HelperAnswer {
  text: string;
  structured?: unknown;
  usage?: { inputTokens: number };
}

/** Nothing when no ChatGPT plan login could answer. */
export function leanPlanCall(
  _s: Services,
  _request: LeanRequest,
): Promise<(HelperAnswer & { modelId: string }) | undefined> {
  return refuseNotBuilt('leanPlanCall');
}

export function structuredRunner(_s: Services): (request: StructuredRequest) => Promise<HelperAnswer & { by: string }> {
  return refuseNotBuilt('structuredRunner');
}
