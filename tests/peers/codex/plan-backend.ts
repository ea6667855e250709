import type { JsonObject } from '../../../common/json.ts';
import type { HttpRequest } from '../../../fakes/model-server/model-request.ts';
import type { Refusal } from '../../../fakes/model-server/steps.ts';

export const onePixel =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

const account = {
  id: 'kims-account',
  plan_type: 'plus',
  structure: 'personal',
  workspace_backend_origin: 'https://127.0.0.1:1',
  account_routing_override: 'NO_CONSTRAINT',
};
const window = { used_percent: 12, limit_window_seconds: 18_000, reset_after_seconds: 100, reset_at: 2e9 };

const bodies: Record<string, JsonObject> = {
  '/backend-api/wham/accounts/check': {
    accounts: [account],
    account_ordering: [account.id],
    default_account_id: account.id,
  },
  '/backend-api/wham/usage': {
    plan_type: 'plus',
    rate_limit: { allowed: true, limit_reached: false, primary_window: window },
    rate_limit_reset_credits: { available_count: 2 },
  },
  '/backend-api/wham/rate-limit-reset-credits/consume': { code: 'reset', windows_reset: 1 },
  '/v1/images/generations': { created: 1, data: [{ b64_json: onePixel }] },
};

/** What Codex asks a ChatGPT plan for, besides the model's answers. */
export function planBackend({ path }: HttpRequest): Refusal | undefined {
  return bodies[path] && { status: 200, body: bodies[path] };
}
