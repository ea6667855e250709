import type { HttpRequest } from './model-request.ts';
import type { Refusal } from './steps.ts';

/** A ChatGPT plan answers here, on the responses wire. Its token is one of the server's keys. */
export const planPath = '/backend-api/codex/responses';

export interface PlanWindow {
  usedPercent: number;
  minutes: number;
  /** Epoch seconds. */
  resetAt?: number;
}

export type PlanUsage = Partial<Record<'primary' | 'secondary', PlanWindow>>;

export function planHeaders(usage: PlanUsage): [string, number][] {
  return Object.entries(usage).flatMap(([name, { usedPercent, minutes, resetAt = 0 }]): [string, number][] => [
    [`x-codex-${name}-used-percent`, usedPercent],
    [`x-codex-${name}-window-minutes`, minutes],
    [`x-codex-${name}-reset-at`, resetAt],
  ]);
}

export function planRefusal({ headers, body }: HttpRequest): Refusal | undefined {
  if (!headers['chatgpt-account-id']) return { status: 401, message: 'No ChatGPT account was named.' };
  const isAccepted = body.stream === true && body.store === false;
  return isAccepted ? undefined : { status: 400, message: 'stream must be true and store false.' };
}
